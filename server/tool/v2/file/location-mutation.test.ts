/*
 * Checks what `LocationMutation.resolve` makes of a path: the real path with its name in
 * permission rules, the folder permission it needs outside the location, or the reason for a
 * refusal. The temporary folders and links are made once when the module loads, and the cases read
 * them without changing them. Each call of `resolve` compiles the service anew for the same
 * location.
 */
import { existsSync, mkdirSync, realpathSync } from "node:fs"
import { join, parse } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { withSlashes } from "#server/runtime/file/path.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { LocationMutation } from "#server/tool/v2/file/location-mutation.ts"
import { createLink, skipWithout } from "#test/skip.ts"
import { folderWith } from "#test/tool.ts"

/**
 * `resolve` returns real paths, so the expected ones must be real too, even if the temporary
 * folder is itself reached through a link.
 */
const outside = realpathSync(folderWith({ "notes/a.md": "" }))
const root = realpathSync(folderWith({ "章/a.tex": "" }))
createLink(outside, join(root, "out"))
createLink(join(outside, "new.md"), join(root, "dangling"))
createLink("章", join(root, "chapter"))
const namedRoot = join(outside, "as it is called")
createLink(root, namedRoot)
/**
 * The location is opened through a link if that link could be made, so `directory` and `root`
 * differ and the cases notice if the two are mixed up. Otherwise it falls back to the real path.
 */
const directory = existsSync(namedRoot) ? namedRoot : root
mkdirSync(join(outside, "文件夹"))

const resolve = (path: string) =>
  LocationMutation.use((places) => places.resolve(path)).pipe(
    Effect.provide(
      LayerNode.compile(LocationMutation.node, [
        [Location.node, Layer.succeed(Location, { directory, project: { id: "p", directory } })]
      ])
    )
  )

describe("a path inside a location", () => {
  it.effect.each<[string, string]>([
    ["章/a.tex", "章/a.tex"],
    ["chapter/new/b.tex", "章/new/b.tex"],
    [join(directory, "章"), "章"],
    // The location's real path.
    [join(root, "章/a.tex"), "章/a.tex"],
    ["", "."]
  ])("%s is %s", ([path, resource]) =>
    Effect.gen(function* () {
      if (path.startsWith("chapter")) skipWithout("links")
      const canonical = join(root, resource)
      assert.deepStrictEqual(yield* resolve(path), { canonical, resource })
    })
  )
})

describe("a path outside the location needs permission for its folder", () => {
  // `notes/x/y` doesn't exist, so the search climbs from `z.md` to `notes`, the nearest folder
  // that does. A path that is a folder itself is its own answer.
  it.effect.each<[string, string]>([
    [join(outside, "notes/a.md"), join(outside, "notes")],
    [join(outside, "notes/x/y/z.md"), join(outside, "notes")],
    [join(outside, "文件夹"), join(outside, "文件夹")]
  ])("%s: %s", ([path, folder]) =>
    Effect.gen(function* () {
      const pattern = withSlashes(`${folder}/*`)
      assert.deepStrictEqual(yield* resolve(path), {
        canonical: path,
        resource: withSlashes(path),
        externalDirectory: { action: "external_directory", directory: folder, resource: pattern, save: pattern }
      })
    })
  )

  it.effect("also if it begins with ~", () =>
    Effect.gen(function* () {
      const { canonical, externalDirectory } = yield* resolve("~/草稿.md")
      assert.strictEqual(canonical, join(realpathSync(Path.home), "草稿.md"))
      assert.isDefined(externalDirectory)
    })
  )

  it.effect("and an approval never allows the whole disk", () =>
    Effect.map(resolve("/new.md"), ({ canonical, externalDirectory }) => {
      // The nearest existing folder here is the root of the disk, so the saved pattern must be the
      // file alone and not everything below that root.
      assert.strictEqual(canonical, join(parse(root).root, "new.md"))
      assert.strictEqual(externalDirectory?.save, withSlashes(canonical))
    })
  )
})

describe("a path that leads out of the location, or below a file, is refused", () => {
  it.effect.each<[string, string]>([
    ["../x.md", "relative_escape"],
    ["out/notes/a.md", "location_escape"],
    // Writing would create the link's target outside.
    ["dangling", "location_escape"],
    ["章/a.tex/b", "non_directory_ancestor"]
  ])("%s: %s", ([path, reason]) => {
    if (reason === "location_escape") skipWithout("links")
    return Effect.map(Effect.flip(resolve(path)), (error) => assert.deepInclude(error, { reason }))
  })
})

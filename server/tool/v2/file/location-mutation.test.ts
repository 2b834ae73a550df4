import { mkdirSync, realpathSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { LocationMutation } from "#server/tool/v2/file/location-mutation.ts"
import { folderWith } from "#test/tool.ts"

const outside = realpathSync(folderWith({ "notes/a.md": "" }))
const root = realpathSync(folderWith({ "章/a.tex": "" }))
symlinkSync(outside, join(root, "out"))
symlinkSync(join(outside, "new.md"), join(root, "dangling"))
symlinkSync("章", join(root, "chapter"))
const directory = join(outside, "as it is called")
symlinkSync(root, directory)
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
      const canonical = join(root, resource)
      assert.deepStrictEqual(yield* resolve(path), { canonical, resource })
    })
  )
})

describe("a path outside the location needs permission for its folder", () => {
  it.effect.each<[string, string]>([
    [join(outside, "notes/a.md"), join(outside, "notes")],
    [join(outside, "notes/x/y/z.md"), join(outside, "notes")],
    [join(outside, "文件夹"), join(outside, "文件夹")]
  ])("%s: %s", ([path, folder]) =>
    Effect.gen(function* () {
      const pattern = `${folder}/*`
      assert.deepStrictEqual(yield* resolve(path), {
        canonical: path,
        resource: path,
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
    Effect.map(resolve("/new.md"), ({ externalDirectory }) => assert.strictEqual(externalDirectory?.save, "/new.md"))
  )
})

describe("a path that leads out of the location, or below a file, is refused", () => {
  it.effect.each<[string, string]>([
    ["../x.md", "relative_escape"],
    ["out/notes/a.md", "location_escape"],
    // Writing would create the link's target outside.
    ["dangling", "location_escape"],
    ["章/a.tex/b", "non_directory_ancestor"]
  ])("%s: %s", ([path, reason]) =>
    Effect.map(Effect.flip(resolve(path)), (error) => assert.deepInclude(error, { reason }))
  )
})

/*
 * Checks the path rule by itself, then runs `pull` against a served site and compares the returned
 * folders, the cached files and the number of requests. Tests change `pages` between pulls to
 * imitate a site that publishes something new. Files land in the cache under the skill's name, so
 * tests use different names to keep out of each other's way.
 */
import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { SkillDiscovery } from "#server/config/skill/discovery.ts"
import { isSafeRelativePath } from "#server/config/skill/safe-path.ts"
import { Path } from "#server/runtime/global.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { serveSite } from "#test/site.ts"

const provided = Effect.provide(LayerNode.compile(SkillDiscovery.node))
const pull = (url: string) => SkillDiscovery.use((discovery) => discovery.pull(url))
const cached = (...names: readonly string[]) => join(Path.cache, "skills", ...names)

it("recognises paths that leave a folder", () => {
  const unsafe = [
    "",
    "/a",
    "a/",
    "a//b",
    "../a",
    "a/./b",
    "%2e%2E/a",
    "a%2fb",
    "a\\b",
    "c:a",
    "http://a",
    "a?b",
    "a#",
    "%",
    "\0"
  ]
  // Filtering the whole list shows at once which unsafe path slipped through. Spaces, non-ASCII
  // letters and a leading dot are allowed.
  assert.deepStrictEqual([...unsafe, "ref/样式 1.md", ".hidden"].filter(isSafeRelativePath), [
    "ref/样式 1.md",
    ".hidden"
  ])
})

it.live("downloads the missing files of valid entries, and skips unsafe ones", () =>
  Effect.gen(function* () {
    const skills = [
      { name: "引用", files: ["SKILL.md", "ref/样式.md"] },
      { name: "bare", files: ["a.md"] },
      { name: "climber", files: ["SKILL.md", "../../a.md"] },
      { name: "..", files: ["SKILL.md"] },
      { name: "gone", files: ["SKILL.md"] }
    ]
    const { url, pages, requests } = yield* serveSite({ "/s/index.json": { skills }, "/s/引用/SKILL.md": "one" })
    // One file of this skill is still missing, but its `SKILL.md` is enough for the folder to be
    // returned. "gone" has none and is left out.
    assert.deepStrictEqual(yield* pull(`${url}/s`), [cached("引用")])
    // The index, two files of "引用" and one of "gone". The three invalid entries cause no request.
    assert.strictEqual(requests.length, 4)

    Object.assign(pages, { "/s/引用/SKILL.md": "two", "/s/引用/ref/样式.md": "style" })
    yield* pull(`${url}/s/`)
    const texts = ["SKILL.md", "ref/样式.md"].map((file) => readFileSync(cached("引用", file), "utf8"))
    // Without a version, a cached file isn't fetched again, so "one" stays although the page now
    // says "two".
    assert.deepStrictEqual(texts, ["one", "style"])
    assert.deepStrictEqual(yield* pull(`${url}/nowhere`), [])
  }).pipe(provided)
)

it.live("replaces a version completely or not at all", () =>
  Effect.gen(function* () {
    const { url, pages, requests } = yield* serveSite({ "/plot/old.py": "old", "/plot/new.py": 500 })
    const publish = (version: string, file: string) => {
      Object.assign(pages, {
        "/index.json": { skills: [{ name: "plot", version, files: ["SKILL.md", file] }] },
        "/plot/SKILL.md": version
      })
      return Effect.map(pull(url), ([folder = ""]) => [
        readFileSync(join(folder, "SKILL.md"), "utf8"),
        readdirSync(folder).find((name) => name.endsWith(".py"))
      ])
    }
    assert.deepStrictEqual(yield* publish("1", "old.py"), ["1", "old.py"])
    // `new.py` answers with 500, so the new `SKILL.md` must not appear either.
    assert.deepStrictEqual(yield* publish("2", "new.py"), ["1", "old.py"])
    pages["/plot/new.py"] = "new"
    assert.deepStrictEqual(yield* publish("2", "new.py"), ["2", "new.py"])

    // Two folders are opened at once. Each requests the index, but the two files are requested only once.
    const requestsBefore = requests.length
    const both = yield* Effect.all([publish("3", "new.py"), publish("3", "new.py")], { concurrency: 2 })
    assert.deepStrictEqual(both, [
      ["3", "new.py"],
      ["3", "new.py"]
    ])
    // Two requests for the index, one for `SKILL.md` and one for `new.py`.
    assert.strictEqual(requests.length - requestsBefore, 4)
    // No staging or backup folder may remain.
    assert.deepStrictEqual(
      readdirSync(cached()).filter((name) => name.startsWith("plot")),
      ["plot"]
    )
  }).pipe(provided)
)

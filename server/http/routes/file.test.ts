import { symlinkSync, truncateSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { createSdkForServer } from "#common/client/client.ts"
import type { ListedFile } from "#common/records/file.ts"
import type { Project } from "#common/records/project.ts"
import { newRepository } from "#test/repository.ts"
import { startServer } from "#test/server.ts"
import { folderWith } from "#test/tool.ts"

it.live("serves the files of a folder exactly, and finds them", () =>
  Effect.gen(function* () {
    const long = `"${"𝑥".repeat(200_000)}`
    const text = "\n\n  <svg>--图</svg>\r\n"
    const project = folderWith({
      ".ignore": "build/\n",
      "章/build/a.log": "",
      "章/a.svg": text,
      "b.pdf": "%PDF\0",
      "数据.csv": "",
      "长.txt": long
    })
    symlinkSync(folderWith({ "there.txt": "--." }), join(project, "out"))
    truncateSync(join(project, "数据.csv"), 900_000_000)
    const server = yield* startServer({ model: "http://127.0.0.1:1", project })
    const cases: readonly (readonly [path: string, answer: unknown])[] = [
      ["/file/content?path=章/a.svg", { type: "text", content: text, mimeType: "image/svg+xml" }],
      [
        "/file/content?path=b.pdf",
        { type: "binary", content: "JVBERgA=", encoding: "base64", mimeType: "application/pdf" }
      ],
      ["/file/content?path=数据.csv", { type: "binary", content: "", omittedSize: 900_000_000, mimeType: "text/csv" }],
      ["/file/content?path=长.txt", { type: "text", content: long, mimeType: "text/plain" }],
      ["/file/content?path=none.txt", { type: "text", content: "", mimeType: "text/plain" }],
      ["/file/content?path=../none.txt", 500],
      ["/file/content?path=out/there.txt", 500],
      ["/file/content?path=out/none.txt", 500],
      ["/file?path=out", 500],
      [
        "/file?path=章",
        [
          { name: "build", path: "章/build/", absolute: `${project}/章/build`, type: "directory", ignored: true },
          { name: "a.svg", path: "章/a.svg", absolute: `${project}/章/a.svg`, type: "file", ignored: false }
        ]
      ],
      [
        "/find?pattern=--.",
        [
          {
            path: { text: "章/a.svg" },
            lines: { text: "  <svg>--图</svg>" },
            line_number: 3,
            absolute_offset: 2,
            submatches: [{ match: { text: "--图" }, start: 7, end: 12 }]
          }
        ]
      ],
      ["/find?pattern=(", 500],
      ["/find/file?query=章", ["章/", "章/a.svg"]],
      ["/find/file?query=章&dirs=false", ["章/a.svg"]],
      ["/find/file?query=章&dirs=false&type=directory", ["章/"]],
      ["/find/file?query=&limit=201", 400]
    ]
    for (const [path, expected] of cases) {
      const response = yield* Effect.promise(() => fetch(server.address(path)))
      assert.deepStrictEqual(
        response.ok ? yield* Effect.promise(() => response.json()) : response.status,
        expected,
        path
      )
    }
  })
)

it.live("serves files under /api/ too, with types that a browser doesn't execute", () =>
  Effect.gen(function* () {
    const project = folderWith({ "章/第 1 节.html": "<p>苍鹭" })
    symlinkSync(folderWith({ "there.txt": "" }), join(project, "out"))
    const server = yield* startServer({ model: "http://127.0.0.1:1", project })
    yield* Effect.promise(async () => {
      const { fs } = createSdkForServer({ server: { url: server.address("").origin } }).v2
      const location = { directory: project }
      const read = (path: string) => fs.read({ location, "*": path })
      const { data, response } = await read("章/第 1 节.html")
      assert.strictEqual(await data?.text(), "<p>苍鹭")
      assert.strictEqual(response?.headers.get("content-type"), "application/octet-stream")
      assert.strictEqual(response?.headers.get("content-length"), "9")
      const refused = await Promise.all(["none", "out/there.txt", "out/none", "章"].map(read))
      assert.deepStrictEqual(
        refused.map(({ response }) => response?.status),
        [404, 500, 500, 500]
      )
      assert.containSubset((await fs.list({ location })).data, { location, data: [{ path: "章/" }] })
      const found = await fs.find({ location, query: "节", type: "file", limit: 1 })
      assert.containSubset(found.data, { data: [{ path: "章/第 1 节.html", type: "file" }] })
    })
  })
)

it.live("lists a folder without opening an instance", () =>
  Effect.gen(function* () {
    const received = newRepository("mkdir 章; touch 章/引言.tex a.log; echo '*.log' > .gitignore")
    const server = yield* startServer({ model: "http://127.0.0.1:1" })
    yield* Effect.promise(async () => {
      const ask = async (path: string, name = "directory") => {
        const url = new URL(path, server.address("/"))
        url.searchParams.set(name, received)
        const response = await fetch(url)
        assert.strictEqual(response.status, 200, path)
        return response.json()
      }
      assert.containSubset(await ask("/file?path="), [{ name: "章" }, { name: "a.log", ignored: true }])
      assert.deepStrictEqual(await ask("/find/file?query=引言"), ["章/引言.tex"])
      const newest = (await ask("/file/newest")) as readonly ListedFile[]
      assert.sameMembers(
        newest.map(({ path }) => path),
        ["章/引言.tex", "a.log"]
      )
      for (const path of ["/api/fs/list", "/api/fs/find?query=引言"])
        assert.containSubset(await ask(path, "location[directory]"), { location: { directory: received } })

      const opened = () => server.request<readonly Project[]>("GET", "/project")
      const isOpened = async () => (await opened()).some(({ worktree }) => worktree === received)
      assert.isFalse(await isOpened())
      await ask("/path")
      assert.isTrue(await isOpened())
    })
  })
)

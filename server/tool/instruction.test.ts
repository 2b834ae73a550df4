/*
 * Checks which instruction texts the service yields, using real folders, symbolic links and a
 * local HTTP server. A test first builds a temporary repository, then runs its steps through
 * `within`, which supplies the service and the instance that its methods look up. The steps of a
 * test share one `within` call, because the service remembers downloads and the paths sent for a
 * message, and later assertions depend on what earlier ones left there.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer, Scope } from "effect"
import { encodeGb18030 } from "#common/encoding/gb18030.ts"
import type { StoredMessage } from "#common/records/message.ts"
import { Config } from "#server/config/config.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Path } from "#server/runtime/global.ts"
import { InstanceRef } from "#server/runtime/instance/instance.ts"
import { Instruction } from "#server/tool/instruction.ts"
import { projectIn } from "#test/instance.ts"
import { createLink } from "#test/skip.ts"

/** Creates a repository with these files and opens its folder "paper". */
function repository(files: Readonly<Record<string, string | Uint8Array>>, instructions: readonly string[] = []) {
  // The root lies one level above the opened folder "paper", so a search that starts in "paper"
  // and climbs to the root passes both.
  const worktree = mkdtempSync(join(tmpdir(), "repository-"))
  const path = (name: string) => join(worktree, name)
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(path(name)), { recursive: true })
    writeFileSync(path(name), content)
  }
  const instance = {
    directory: path("paper"),
    worktree,
    project: projectIn(worktree, { vcs: "git" }),
    scope: Scope.makeUnsafe()
  }
  // The project counts as trusted, so `system` takes the files named in the settings without
  // consulting the rules. That is why the tests can pass an empty rule list.
  const config = { get: () => Effect.succeed({ instructions }), isProjectTrusted: () => Effect.succeed(true) }
  const services = Instruction.layer.pipe(Layer.provide([FSUtil.layer, Layer.mock(Config, config)]))
  const within = <A, E>(work: Effect.Effect<A, E, Instruction>) =>
    work.pipe(Effect.provide(services), Effect.provideService(InstanceRef, instance))
  return { path, within }
}

it.live("adds the instructions of the user, the project and the settings to the system prompt", () =>
  Effect.gen(function* () {
    // This file lies outside of the temporary repository. If it stayed, the exact list that the
    // next test expects from `system` would have one more entry, hence the finalizer.
    const global = join(Path.config, "AGENTS.md")
    writeFileSync(global, "global")
    yield* Effect.addFinalizer(() => Effect.sync(() => rmSync(global)))
    let requests = 0
    // Port 0 lets the system pick a free one. On release, open connections are closed too, since a
    // connection kept alive could delay the callback of `close`.
    const server = yield* Effect.acquireRelease(
      Effect.promise(async () => {
        const created = createServer((request, response) => {
          // Counts failed requests as well, which the last assertion of this test relies on.
          requests++
          response.writeHead(request.url === "/style" ? 200 : 404).end("remote")
        })
        await new Promise<void>((resolve) => created.listen(0, "127.0.0.1", resolve))
        return created
      }),
      (created) => Effect.promise(() => new Promise((resolve) => created.close(resolve).closeAllConnections()))
    )
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    // One file is written as GB18030 bytes and has to come back as decoded text. The last two
    // settings, a 404 and a name found nowhere, must leave no trace in the result.
    const { path, within } = repository(
      {
        "AGENTS.md": "root",
        "paper/AGENTS.md": encodeGb18030("论文"),
        "docs/style.md": "style",
        "paper/part/AGENTS.md": "part"
      },
      ["docs/style.md", `${address}/style`, `${address}/missing`, "nowhere.md"]
    )
    yield* within(
      Effect.gen(function* () {
        const instruction = yield* Instruction
        // The order matters: the user's file, then the project's from the opened folder up to the
        // root, then those of the settings. "paper/part" is missing because the search only goes
        // upwards.
        const sources = Object.entries({
          [global]: "global",
          [path("paper/AGENTS.md")]: "论文",
          [path("AGENTS.md")]: "root",
          [path("docs/style.md")]: "style",
          [`${address}/style`]: "remote"
        })
        const texts = sources.map(([source, text]) => `Instructions from: ${source}\n${text}`)
        assert.deepEqual(yield* instruction.system([]), texts)
        assert.deepEqual(yield* instruction.system([]), texts)
        // Two calls with two addresses each would make four requests without the cache. The failed
        // download is remembered too, because its error has become an ordinary undefined by the
        // time it is cached.
        assert.strictEqual(requests, 2)
      })
    )
  }).pipe(Effect.scoped)
)

it.live("follows links only to Markdown files of the project", () =>
  Effect.gen(function* () {
    const outside = join(mkdtempSync(join(tmpdir(), "outside-")), "notes.md")
    writeFileSync(outside, "outside")
    // The two empty text files make the folders in which the links are then created.
    const { path, within } = repository({
      "STYLE.md": "style",
      "key.pem": "key",
      "paper/a/x.txt": "",
      "paper/b/x.txt": ""
    })
    // Relative targets start at the folder of the link. Of the three, the first meets both
    // conditions, the second stays in the project but isn't Markdown, and the third is Markdown
    // but outside.
    createLink("../STYLE.md", path("paper/AGENTS.md"))
    createLink("../../key.pem", path("paper/a/AGENTS.md"))
    createLink(outside, path("paper/b/AGENTS.md"))
    yield* within(
      Effect.gen(function* () {
        const { system, resolve } = yield* Instruction
        // The heading names the link, not the file that it leads to.
        assert.deepEqual(yield* system([]), [`Instructions from: ${path("paper/AGENTS.md")}\nstyle`])
        for (const file of ["paper/a/x.txt", "paper/b/x.txt"])
          assert.deepEqual(yield* resolve({ file: path(file), messageID: "msg_1", messages: [] }), [])
      })
    )
  })
)

it.live("adds the instructions of a folder to a conversation only once", () =>
  Effect.gen(function* () {
    const { path, within } = repository({
      "AGENTS.md": "root",
      "paper/a/AGENTS.md": "a",
      "paper/a/b/AGENTS.md": "b",
      "data/AGENTS.md": "data"
    })
    // Returns only the contents, so the assertions show which files were added and in which order.
    const read = (messageID: string, file: string, messages: readonly StoredMessage[] = []) =>
      Effect.flatMap(Instruction, ({ resolve }) => resolve({ file: path(file), messageID, messages })).pipe(
        Effect.map((files) => files.map(({ content }) => content))
      )
    // Builds a stored message with a finished `read` call that brought these instruction files
    // along. With `compacted` set, the result counts as removed from the conversation.
    const result = (loaded: readonly string[], compacted?: number) => {
      const time = { start: 0, end: 0, ...(compacted !== undefined && { compacted }) }
      const state = { status: "completed", input: {}, title: "", output: "", metadata: { loaded }, time } as const
      const part = {
        id: "prt_1",
        sessionID: "ses_1",
        messageID: "msg_0",
        type: "tool",
        tool: "read",
        callID: "c",
        state
      } as const
      return { info: {} as StoredMessage["info"], parts: [part] }
    }
    yield* within(
      Effect.gen(function* () {
        // The nearest folder comes first. "root" is left out because the system prompt already has
        // it.
        assert.deepEqual(yield* read("msg_1", "paper/a/b/x.txt"), ["b", "a"])
        // Nothing is stored in `messages` yet, so only the memory kept for "msg_1" can prevent a
        // repetition.
        assert.deepEqual(yield* read("msg_1", "paper/a/y.txt"), [])
        // "data" is beside the opened folder, but inside the project root, which is the limit that
        // counts.
        assert.deepEqual(yield* read("msg_1", "data/x.txt"), ["data"])

        yield* Effect.flatMap(Instruction, ({ clear }) => clear("msg_1"))
        assert.deepEqual(yield* read("msg_1", "paper/a/y.txt"), ["a"])

        const loaded = [path("paper/a/AGENTS.md")]
        // A new message has no memory of its own, so here it is the stored result that holds back
        // "a".
        assert.deepEqual(yield* read("msg_2", "paper/a/b/x.txt", [result(loaded)]), ["b"])
        assert.deepEqual(yield* read("msg_3", "paper/a/x.txt", [result(loaded, 1)]), ["a"])
        // Outside of the project root the answer is empty before any search, so the folder needn't
        // exist.
        assert.deepEqual(yield* read("msg_3", "../elsewhere/x.txt"), [])
      })
    )
  })
)

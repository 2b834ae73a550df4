// Slash commands, and shell lines that the user runs.

import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { assert, it } from "@effect/vitest"
import { textOf, toolResultText } from "#test/server.ts"
import { callsIn, failureOf, sentMessages, until, withSession } from "#test/with-session.ts"

it.live(
  "a slash command fills its template, runs only the shell lines of its author, and attaches a file once",
  withSession(
    {
      files: { "样式.txt": "heron last" },
      config: { command: { cite: { template: "$2 for $1 at $0.5, !`pwd; exit 3`@样式.txt" } } }
    },
    async ({ model, server, session, post }) => {
      model.say("ok")
      const url = pathToFileURL(join(server.project, "样式.txt")).href
      const parts = [{ type: "file", mime: "text/plain", url }]
      // The first argument holds a placeholder and `$&`, which `String.replace` would expand in a
      // replacement text. The rest looks like a shell line and a placeholder. All of it has to
      // arrive as plain text.
      await post("command", { command: "cite", arguments: '"$2 $&" !`touch ran` $ARGUMENTS', parts })
      const [question] = await server.messages(session)
      // The quotes make `$2 $&` the first argument, and `$2`, the highest placeholder, takes all
      // that is left. `$0.5` is no placeholder and stays. The output of `pwd` is used with its
      // newline although the line exits with 3.
      assert.deepInclude(question!.parts[0], {
        text: `!\`touch ran\` $ARGUMENTS for $2 $& at $0.5, ${server.project}\n@样式.txt`
      })
      // The file would exist if the shell line in the user's arguments had run.
      assert.isFalse(existsSync(join(server.project, "ran")))
      // The template names the same file that `parts` attaches, so a second copy of its text would
      // show here.
      assert.lengthOf(sentMessages(model).match(/heron last/g)!, 1)
      assert.match(await failureOf(post("command", { command: "no", arguments: "" })), /400.*Command not found.*cite/)
    }
  )
)

for (const subtask of [false, true]) {
  it.live(
    `a slash command reads outside files that its author or the user names, but none named in the output of a shell line (subtask: ${subtask})`,
    withSession(
      {
        config: {
          permission: { "*": "allow", external_directory: "deny" },
          command: { look: { template: "@../author $1 !`echo @../output`", subtask } }
        }
      },
      async ({ model, server, post }) => {
        // The files lie beside the project folder, where `external_directory: "deny"` applies to
        // them.
        for (const name of ["author", "user", "output"])
          writeFileSync(join(server.project, "..", name), `${name}'s heron`)
        // Answers any number of requests, since the subtask needs one more than the plain command.
        model.otherwise = () => "ok"
        await post("command", { command: "look", arguments: "@../user" })
        // The template and the arguments name `author` and `user` directly. `@../output` appears
        // only once the shell line has run, so its text must be missing. `sameMembers` also fails
        // if a file was sent twice.
        assert.sameMembers([...sentMessages(model, 0).match(/[a-z]+(?='s heron)/g)!], ["author", "user"])
        assert.lengthOf(model.requests, subtask ? 2 : 1)
      }
    )
  )
}

/**
 * Finds the installed package's entry file, which the test starts with the same Node binary that
 * runs the test.
 */
const everything = fileURLToPath(import.meta.resolve("@modelcontextprotocol/server-everything/dist/index.js"))

it.live(
  "an MCP server's prompt is sent with its resource, and names a resource that could not be read",
  withSession(
    { config: { mcp: { all: { type: "local", command: [process.execPath, everything, "stdio"], timeout: 25_000 } } } },
    async ({ model, post }) => {
      // The first resource exists on the server and the second does not, so one command covers
      // both outcomes.
      const parts = ["demo://resource/static/document/architecture.md", "demo://nothing"].map((uri) => ({
        type: "file",
        mime: "text/plain",
        url: uri,
        source: { type: "resource", clientName: "all", uri, text: { value: "", start: 0, end: 0 } }
      }))
      model.say("ok")
      await post("command", { command: "all:args-prompt", arguments: '"北 京" 中国', parts })
      // The dot does not match a line break. The pattern can span the messages because they are
      // searched as JSON text, where a newline is written as two characters. It also fixes the
      // order: prompt, resource, failure.
      assert.match(
        sentMessages(model),
        /北 京, 中国.*# Everything Server.*Failed to read MCP resource: all\/demo:\/\/nothing/
      )
      // This prompt accepts only certain arguments, and contains a resource.
      model.say("ok")
      await post("command", { command: "all:resource-prompt", arguments: "Text 1" })
      assert.match(sentMessages(model), /Resource 1: This is a plaintext resource/)
    }
  )
)

it.live(
  "a command that is sent twice runs its shell lines once, before and after its prompt is stored",
  withSession(
    { config: { command: { count: { template: "!`echo line >> ran; sleep 0.2; cat ran`" } } } },
    async ({ model, server, session, post }) => {
      model.say("ok")
      // The fixed message ID is what marks the later requests as repeats of the first.
      const request = { messageID: "msg_again", command: "count", arguments: "" }
      // The `sleep 0.2` in the template keeps the first request busy while the second arrives.
      const [first, again] = await Promise.all([post("command", request), post("command", request)])
      // The third request is sent after the prompt was stored, and has to get the same answer as
      // the two before.
      assert.deepStrictEqual([again, await post("command", request)], [first, first])
      // Another run of the template would have appended a second `line`.
      assert.strictEqual(readFileSync(join(server.project, "ran"), "utf8"), "line\n")
      assert.lengthOf(await server.messages(session), 2)
    }
  )
)

it.live(
  "aborting the session stops the shell line of a template, and stores no prompt",
  withSession(
    { config: { command: { slow: { template: "!`touch begun; sleep 60`" } } } },
    async ({ server, session, post }) => {
      // Not awaited yet, because the request ends only through the abort below.
      const end = failureOf(post("command", { command: "slow", arguments: "" }))
      // Once the file exists the shell line is running, so the abort can't come too early.
      await until(() => existsSync(join(server.project, "begun")))
      await post("abort")
      assert.include(await end, "The command was stopped")
      assert.isEmpty(await server.messages(session))
    }
  )
)

it.live(
  "a prompt waits until the user's shell line has ended, and requests that would disturb either are refused",
  withSession({}, async ({ model, server, session, post }) => {
    // Stays pending until the test writes the file `go`, which gives it control over when the line
    // ends.
    const line = post("shell", {
      agent: "build",
      command: "echo 开始; until [ -e go ]; do sleep 0.02; done; echo 结束"
    })
    // In JSON a newline is a backslash and an `n`. The command itself has `开始;`, so this text can
    // come only from its output.
    await until(async () => JSON.stringify(callsIn(await server.messages(session))).includes(String.raw`开始\n`))
    assert.match(
      await failureOf(post("shell", { agent: "build", command: "true" })),
      /409.*SessionBusyError.*is running/
    )
    assert.match(await failureOf(post("summarize", { providerID: "scripted", modelID: "m1" })), /409.*SessionBusyError/)

    model.say("seen")
    const answer = server.prompt(session, "and?")
    // The third message is the prompt, stored while the shell line still holds the session.
    await until(async () => (await server.messages(session)).length === 3)
    writeFileSync(join(server.project, "go"), "")
    assert.isDefined((await line).info.time.completed)
    assert.strictEqual(textOf(await answer), "seen")
    // Both words show that the model was asked after the line had ended, with its whole output.
    assert.include(sentMessages(model), String.raw`开始\n结束\n`)
  })
)

it.live(
  "a very long output is cut to its end in the conversation, and stored whole in a file",
  withSession({}, async ({ post }) => {
    const answer = await post("shell", { agent: "build", command: "seq 1 1000000" })
    const { state } = callsIn([answer])[0]!
    assert(state.status === "completed")
    assert.isTrue(state.output.endsWith("\n1000000\n"))
    assert.isBelow(JSON.stringify(answer).length, 200_000)
    const saved = String(state.metadata["outputPath"])
    // The numbers have 5,888,896 digits in all, and a million newlines make 6,888,896 bytes. The
    // start of the file shows that nothing was cut there.
    assert.deepStrictEqual([statSync(saved).size, readFileSync(saved, "utf8").slice(0, 4)], [6_888_896, "1\n2\n"])
  })
)

it.live(
  "a request for a summary with an unknown model leaves nothing in the conversation",
  withSession({}, async ({ model, server, session, post }) => {
    model.say("ok")
    await server.prompt(session, "go")
    assert.match(await failureOf(post("summarize", { providerID: "scripted", modelID: "none" })), /400/)
    // The two messages are the first prompt and its answer.
    assert.lengthOf(await server.messages(session), 2)
  })
)

it.live(
  "a summary ends the turn, also if the model calls a tool at its end",
  withSession({}, async ({ model, server, session, post }) => {
    // The second answer is a list: a text followed by a tool call in the same reply.
    model.say("ok", ["The user wants to write.", { call: "read", with: { filePath: "readme.txt" } }])
    await server.prompt(session, "go")
    await post("summarize", { providerID: "scripted", modelID: "m1" })
    const messages = await server.messages(session)
    assert.strictEqual(textOf(messages.at(-1)!), "The user wants to write.")
    // The call must be neither run nor stored; the text alone makes the summary.
    assert.lengthOf(callsIn(messages), 0)
  })
)

it.live(
  "a prompt with an unknown model is refused, and the next one is answered by the model before",
  withSession({}, async ({ model, server, session, post }) => {
    model.say("ok", "still here")
    await server.prompt(session, "go")
    const unknown = { providerID: "scripted", modelID: "none" }
    assert.match(await failureOf(post("message", { model: unknown, parts: [{ type: "text", text: "go" }] })), /400/)
    // This prompt names no model. It would fail if the refused request had left its unknown model
    // as the session's choice.
    assert.strictEqual(textOf(await server.prompt(session, "go on")), "still here")
  })
)

it.live(
  "a subtask that was stopped while it waited for the user's shell line never runs",
  withSession({}, async ({ model, server, session, post }) => {
    // Keeps the session busy, so that the subtask sent next has to wait.
    const line = post("shell", { agent: "build", command: "touch begun; sleep 60" })
    await until(() => existsSync(join(server.project, "begun")))
    await post("prompt_async", { parts: [{ type: "subtask", agent: "general", description: "审稿", prompt: "甲" }] })
    await post("abort")
    // The stopped line still settles its request, and from then on the session is free.
    await line
    model.otherwise = () => "ok"
    // A subtask left in the queue would get its chance to run with this prompt.
    await server.prompt(session, "never mind")
    // A subtask that ran would have left a child session.
    assert.isEmpty(await server.request("GET", `/session/${session.id}/children`))
  })
)

it.live(
  "the model is told the exit code of the user's shell line",
  withSession({}, async ({ model, server, session, post }) => {
    // `false` prints nothing and exits with 1, so the code is all that the model can learn from
    // it.
    await post("shell", { agent: "build", command: "false" })
    model.say("ok")
    await server.prompt(session, "and?")
    assert.include(sentMessages(model), "(exit code 1)")
  })
)

it.live(
  "the conversation says so when the user's shell line could not be run",
  withSession({}, async ({ server, session, post }) => {
    // No process can be started with a null byte in an argument, so this fails before any shell
    // runs.
    assert.notStrictEqual(await failureOf(post("shell", { agent: "build", command: "a\0b" })), "accepted")
    assert.include(toolResultText(callsIn(await server.messages(session))[0]?.state), "could not be run")
  })
)

it.live(
  "the assistant writes AGENTS.md without a permission of its own only while it works on the command for it",
  withSession(
    { config: { permission: { "*": "allow", settings: "deny" } } },
    async ({ model, server, session, post }) => {
      const file = join(server.project, "AGENTS.md")
      // Each call scripts two replies: the tool call, then the closing text once the model has its
      // result.
      const write = (content: string) => model.say({ call: "write", with: { filePath: "AGENTS.md", content } }, "好")
      write("一")
      await server.prompt(session, "写")
      // The `settings` rule wins over `"*": "allow"`, so an ordinary prompt can't create the file.
      assert.isFalse(existsSync(file))
      write("二")
      await post("command", { command: "init", arguments: "" })
      assert.strictEqual(readFileSync(file, "utf8"), "二")
      write("三")
      await server.prompt(session, "改")
      // The third text is refused although `init` ran in this same session: the exception ended
      // with the command.
      assert.strictEqual(readFileSync(file, "utf8"), "二")
    }
  )
)

/*
 * Plays commands against edits and checks which side waits for the other. The work passed to
 * `watchCommand` doesn't run the line itself: it judges it at most, and then ends or stays open
 * until its fiber is interrupted. Running commands and begun edits are kept in sets that belong to
 * the module under test and are shared by these tests, so each test ends the commands it has
 * started. The live clock is needed because notices and timeouts depend on time that really
 * passes.
 */
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Deferred, Effect, Fiber, Option } from "effect"
import { fromConfig } from "#server/config/permission/rule.ts"
import { betweenCommands, judge, waitForCommands, watchCommand } from "#server/tool/running-commands.ts"
import { collect } from "#server/tool/shell/analysis.ts"
import { whileWaiting } from "#server/tool/watch.ts"
import { folderWith } from "#test/tool.ts"

/**
 * `judge` leaves out commands that a rule allows. So "make all" adds nothing that an edit of
 * Makefile could matter to, and that case expects no wait.
 */
const rules = fromConfig({ read: "allow", bash: { "make *": "allow" } })

/** Starts a command that has been judged and then runs until it is interrupted. */
const start = Effect.fnUntraced(function* (
  directory: string,
  line: string,
  question: Effect.Effect<void> = Effect.void
) {
  const hasBegun = yield* Deferred.make<void>()
  const running = watchCommand({ messageID: "first" }, { directory, line }, ({ setJudgement }) =>
    Effect.gen(function* () {
      const instance = { directory, worktree: directory }
      const changes = { isAllowed: async () => true, canRevert: async () => true }
      const place = { shell: "/bin/bash", cwd: directory, env: process.env, instance, rules, changes }
      const scan = yield* Effect.promise(() => collect(line, place))
      // The judgement has to be set before `question` runs. While it is undefined, every edit
      // nearby waits, so an edit made within `question` would wait for its own command.
      setJudgement(yield* judge(scan, { settingsNames: ["设置"] }, { rules, root: directory }))
      yield* question
      yield* Deferred.succeed(hasBegun, undefined)
      yield* Effect.never
    })
  )
  const fiber = yield* Effect.forkChild(running)
  // Callers get the fiber only after the judging and the question, so their edits meet a settled
  // command.
  yield* Deferred.await(hasBegun)
  return fiber
})

/**
 * `start` uses the message "first". The default "second" therefore stands for another answer,
 * which matters once the user was asked.
 */
const editOf = (directory: string, name: string, messageID = "second") => ({
  messageID,
  directory,
  places: [join(directory, name)]
})

const wasAsked = whileWaiting(Effect.void)

// Names of settings are compared before it matters whether the user was asked. That is why 设置
// still waits in the last case, while random.py in the case before it doesn't.
it.live.each<[line: string, name: string, waits: boolean, question?: Effect.Effect<void>]>([
  ["sleep 9; git status", "设置", true],
  ["sleep 9; git status", "设置.", true],
  ["sleep 9; git status", ".gitattributes", true],
  ["sleep 9; git status", "fit.py", false],
  ["python3 fit.py", "random.py", true],
  ["python3 fit.py", "论文.tex", false],
  ["make all", "Makefile", false],
  ["latexmk 论文.tex", "论文.tex", false],
  // The user has just been asked about it.
  ["python3 fit.py", "random.py", false, wasAsked],
  ["python3 fit.py; git status", "设置", true, wasAsked]
])("while %s runs unasked, an edit of %s in another conversation waits: %s", ([line, name, waits, question]) =>
  Effect.gen(function* () {
    const directory = folderWith()
    const command = yield* start(directory, line, question)
    const noted: unknown[] = []
    // The note is called twice for an edit that waits. The second `succeed` changes nothing,
    // because a Deferred is completed only once.
    const isNoted = yield* Deferred.make<void>()
    const edit = editOf(directory, name)
    const note = (text: string | undefined) => {
      noted.push(text)
      return Effect.asVoid(Deferred.succeed(isNoted, undefined))
    }
    const editing = yield* Effect.forkChild(
      Effect.andThen(waitForCommands(edit, note), betweenCommands(edit)(Effect.sync(() => noted.push("written"))))
    )
    // The command must go on until the note has come, which takes about a second. If it were
    // interrupted earlier, the edit would go through without a note.
    if (waits) yield* Effect.andThen(Deferred.await(isNoted), Fiber.interrupt(command))
    yield* Fiber.join(editing)
    // A waiting edit notes the line, then undefined when it is free, and then writes. One that
    // needn't wait leaves only "written".
    assert.deepStrictEqual(noted, waits ? [line, undefined, "written"] : ["written"])
    yield* Fiber.interrupt(command)
  })
)

it.live("an edit waits if the command could find the file, wherever the other conversation works", () =>
  Effect.gen(function* () {
    // The two folders are siblings, so neither contains the other. The .latexmkrc with
    // -shell-escape is what makes 章.tex matter here, whereas latexmk without it lets a .tex file
    // be edited in the test above.
    const parent = folderWith({ "论文/.latexmkrc": "$xelatex = 'xelatex -shell-escape %O %S'", "数据/a": "" })
    const papers = join(parent, "论文")
    const data = join(parent, "数据")
    const command = yield* start(papers, "python3 fit.py; latexmk 论文.tex")
    // Work that does nothing ends at once unless it has to wait, so a timeout after 50 ms means
    // that the edit is held back.
    const isWaiting = (directory: string, place: string) =>
      betweenCommands({ messageID: "second", directory, places: [place] })(Effect.void).pipe(
        Effect.timeoutOption("50 millis"),
        Effect.map(Option.isNone)
      )
    const found = yield* Effect.all([
      isWaiting(data, join(data, "a.py")),
      isWaiting(data, join(papers, "a.py")),
      isWaiting(data, join(papers, "章.tex")),
      isWaiting(parent, join(parent, "a.py")),
      isWaiting(data, "/etc/profile.d/.bashrc")
    ])
    // Only a.py in the sibling folder is out of reach. The others lie in the command's folder,
    // come from a conversation in the parent folder, or are read by programs anywhere, like
    // .bashrc.
    assert.deepStrictEqual(found, [false, true, true, true, true])
    yield* Fiber.interrupt(command)
  })
)

it.live("a later edit of the same answer waits even if the user was asked, and can be stopped", () =>
  Effect.gen(function* () {
    const directory = folderWith()
    const command = yield* start(directory, "python3 fit.py", wasAsked)
    const edit = editOf(directory, "fit.py", "first")
    // The fiber starts immediately so that the interruption meets an edit that is already waiting.
    const editing = yield* Effect.forkChild(betweenCommands(edit)(Effect.die("written")), { startImmediately: true })
    yield* Fiber.interrupt(editing)
    yield* Fiber.interrupt(command)
    yield* betweenCommands(edit)(Effect.void)
  })
)

it.live(
  "a program whose output goes into a file waits for those that might run it, but no two wait for each other",
  () =>
    Effect.gen(function* () {
      const directory = folderWith()
      const rules = fromConfig({ read: "allow" })
      const events: string[] = []
      const run = (line: string, output: string) =>
        watchCommand({ messageID: "first" }, { directory, line }, ({ setJudgement, waitForOthers }) =>
          Effect.gen(function* () {
            // The analysis is written by hand. As no rule for bash exists here, the line stays
            // among the commands that might run a changed file.
            const scan = { patterns: [line], canWrite: true, visited: [directory] }
            setJudgement(yield* judge(scan, { settingsNames: [] }, { rules, root: directory }))
            // Lets the other commands register and be judged before this one looks for those it
            // has to wait for.
            yield* Effect.yieldNow
            yield* waitForOthers(editOf(directory, output), () => Effect.void)
            events.push(`${line} begins`)
            yield* Effect.sleep(30)
            events.push(`${line} ends`)
          })
        )
      yield* Effect.all([run("sh a.txt", "b.txt"), run("sh b.txt", "a.txt"), run("make", "c.txt")], {
        concurrency: "unbounded"
      })
      // Each of the two sh lines writes the file that the other runs. Either may go first, but its
      // end must follow its beginning directly, before the other begins.
      const [first, ...others] = events.filter((event) => event.startsWith("sh"))
      assert.deepStrictEqual(others[0], first!.replace("begins", "ends"))
      // The program make must not be held up until then. If commands waited in a circle, the
      // timeout below would end the test.
      assert.isBelow(events.indexOf("make begins"), events.indexOf(others[0]!))
    }).pipe(Effect.timeout("4 seconds"))
)

it.live("a command that changes a file with settings doesn't wait for itself", () =>
  Effect.gen(function* () {
    const directory = folderWith()
    // This edit runs as the question, while its own command is registered. The line only edits, so
    // `judge` drops the settings names; with them, 设置 would match and the edit would wait until
    // the timeout.
    const edit = betweenCommands(editOf(directory, "设置", "first"))
    const command = yield* Effect.timeout(start(directory, "echo > 设置", edit(Effect.void)), "4 seconds")
    yield* Fiber.interrupt(command)
  })
)

it.live("a command is judged after the edits that have begun", () =>
  Effect.gen(function* () {
    const directory = folderWith()
    const events: string[] = []
    const isWritten = yield* Deferred.make<void>()
    const edit = betweenCommands(editOf(directory, "fit.py"))(Deferred.await(isWritten))
    const editing = yield* Effect.forkChild(edit, { startImmediately: true })
    // The work starts only when no edit nearby is in progress. The folder is enough for that,
    // whatever the file is called.
    const command = watchCommand({ messageID: "first" }, { directory, line: "ls" }, () =>
      Effect.sync(() => events.push("judged"))
    )
    const running = yield* Effect.forkChild(command, { startImmediately: true })
    events.push("written")
    yield* Deferred.succeed(isWritten, undefined)
    yield* Fiber.join(editing)
    yield* Fiber.join(running)
    assert.deepStrictEqual(events, ["written", "judged"])
  })
)

it.live("an edit waits while a command is being judged", () =>
  Effect.gen(function* () {
    const directory = folderWith()
    const events: string[] = []
    const isAnalysed = yield* Deferred.make<void>()
    const command = watchCommand({ messageID: "first" }, { directory, line: "ls" }, ({ setJudgement }) =>
      Effect.gen(function* () {
        yield* Deferred.await(isAnalysed)
        events.push("judged")
        // Nothing in this judgement concerns fit.py, so setting it releases the edit although the
        // command goes on.
        setJudgement({ isHarmless: true, commands: [], runsDocuments: false, settingsNames: [] })
        yield* Effect.never
      })
    )
    const running = yield* Effect.forkChild(command, { startImmediately: true })
    const edit = betweenCommands(editOf(directory, "fit.py"))(Effect.sync(() => events.push("written")))
    const editing = yield* Effect.forkChild(edit, { startImmediately: true })
    yield* Deferred.succeed(isAnalysed, undefined)
    yield* Fiber.join(editing)
    yield* Fiber.interrupt(running)
    assert.deepStrictEqual(events, ["judged", "written"])
  })
)

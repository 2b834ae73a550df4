/*
 * Runs the composer page against a started server and checks what arrives there, what the page
 * shows meanwhile, and what returns to the editor when sending fails. A common setup puts a
 * replaceable function between the page and the server, so a test can hold, refuse or lose a
 * request at a chosen moment and mend the connection later. Most checks compare two views: the
 * page's own state, which includes messages shown before the server confirmed them, and the
 * messages that the server has stored. The count of posted prompts tells a real second send from a
 * mere question whether the first arrived.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { listenTo, sendRequest } from "#renderer/platform/event/window.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { showFailure } from "#renderer/prompt/send/failure.ts"
import { type FollowupDraft, sendFollowupDraft } from "#renderer/prompt/send/followup.ts"
import { createConversationRecord } from "#renderer/prompt/send/recorder.ts"
import { type Prompt, textPart } from "#renderer/prompt/state/parts.ts"
import { createTestPlatform } from "#renderer/test/platform.tsx"
import { type ComposerSetup, openComposer, userMessages } from "#renderer/test/prompt.tsx"
import { type ServerOptions, startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

// Each test starts a server of its own and waits for real requests, which can take longer than the
// runner's usual limit.
vi.setConfig({ testTimeout: 60_000 })

/**
 * Compared as a whole string with the address that the server has stored, so an attachment that is
 * changed or cut on its way fails the test.
 */
const PIXEL =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=="
/**
 * A function, because the body of a response can be read only once. Status 500 counts as a
 * definite refusal: `sendTo` asks whether the message arrived anyway only for 502, 504 or no
 * status at all.
 */
const refusal = () => Response.json({ name: "X", data: { message: "no" } }, { status: 500 })
/**
 * The newest notice comes first, which the tests rely on when they look at index 0 or expect an
 * older notice in second place.
 */
const notices = () => toasts().map((toast) => toast.options().description)

/** `network.answer` intercepts the page's requests. If it returns undefined, the request goes to the server. */
async function open(
  setup: ComposerSetup & { draft?: boolean; host?: Platform["platform"] } = {},
  options: ServerOptions = {}
) {
  // `options` is spread last, so a test that passes `files` replaces this file instead of adding
  // to it. Mentions and comments in the tests refer to `docs/a.md`.
  const server = await startServer({ files: { "docs/a.md": "第一章" }, ...options })
  const network = { posts: 0, answer: (_: Request): Promise<Response> | Response | undefined => undefined }
  const platform = createTestPlatform({
    platform: setup.host ?? "desktop",
    // The post is counted before `answer` decides, so refused and lost attempts count too.
    // `answer` is looked up at each request, which lets a test swap it while the page is running.
    async fetch(input, init) {
      const request = new Request(input, init)
      if (isPost(request)) network.posts++
      return network.answer(request) ?? fetch(request)
    }
  })
  // A draft has no session yet, so `sessionID` stays empty even after one is created. `shown`,
  // `working` and `stored` are therefore of no use in draft tests, which find the session through
  // the tabs or the server's list.
  const sessionID = setup.draft ? "" : await createSession(server, { title: "引言" })
  const page = await openComposer(server, { ...setup, sessionID, platform })
  const shown = () => page.sync().data.message[sessionID]?.filter(({ role }) => role === "user") ?? []
  const working = () => page.sync().data.session_working(sessionID)
  return { server, network, page, sessionID, shown, working, stored: () => userMessages(server, sessionID) }
}

/**
 * Requests that ask whether a message is stored don't match, so `posts` stays the same when a
 * retry finds its earlier attempt on the server.
 */
const isPost = (request: Request) => request.url.includes("/prompt_async")

/**
 * The positions must fit the joined text: "看 " has 2 characters, so the mention starts at 2, and
 * its 10 characters end at 12, where " now" begins.
 */
async function richPrompt({ platform }: Awaited<ReturnType<typeof openComposer>>): Promise<Prompt> {
  return [
    textPart("看 "),
    { type: "file", path: "docs/a.md", content: "@docs/a.md", start: 2, end: 12 },
    textPart(" now", 12),
    { type: "image", id: "1", filename: "图.png", mime: "image/png", blob: await platform.draftStore.putAddress(PIXEL) }
  ]
}

test.each(["web", "desktop"] as const)(
  "only a browser (%s) asks before it closes the page of a message that is still being sent",
  async (host) => {
    const { server, network, page } = await open({ host })
    await server.model.say("好的")
    // `dispatchEvent` returns false if a listener called `preventDefault`, which is how a page
    // asks for confirmation. After the negation, true means that the page asks.
    const leave = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }))
    const gate = Promise.withResolvers<void>()
    network.answer = (request) => (isPost(request) ? gate.promise.then(() => fetch(request)) : undefined)
    page.prompt.set([textPart("看")])
    const sending = page.handleSubmit()
    // Waits until the post is held at the gate. Before that, the check could run while the prompt
    // is still being prepared.
    await expect.poll(() => network.posts).toBe(1)
    expect(leave()).toBe(host === "web")
    gate.resolve()
    await sending
    expect(leave()).toBe(false)
  }
)

/** The server receives the message, and then all requests fail until the returned function is called. */
function loseAnswer(network: Awaited<ReturnType<typeof open>>["network"]) {
  // The post itself gets through and only its answer is lost, while other requests fail at once.
  // So `isStored` fails as well, and `sendTo` has to report the prompt as failed with an
  // unconfirmed id.
  const lost = () => Promise.reject(new TypeError("Failed to fetch"))
  network.answer = (request) => (isPost(request) ? fetch(request).then(lost) : lost())
  return () => (network.answer = () => undefined)
}

test("text, mention and image reach the server with the ids that the page has shown", async () => {
  const { server, network, page, shown, stored, working } = await open()
  await server.model.say("好的")
  const gate = Promise.withResolvers<void>()
  network.answer = (request) => (isPost(request) ? gate.promise.then(() => fetch(request)) : undefined)
  page.prompt.set(await richPrompt(page))

  // Submitted twice in a row, like a double click. The first call empties the editor before it
  // waits for anything, so only one post may follow.
  const sending = Promise.all([page.handleSubmit(), page.handleSubmit()])
  // Checked before anything is awaited: the editor is empty, the session counts as working and the
  // history has the text, with the mention written out but without the image.
  expect([page.text(), working(), page.history]).toEqual(["", true, ["看 @docs/a.md now"]])
  await expect.poll(() => network.posts).toBe(1)
  // The message must be on the page by now, because `sendTo` shows it before it posts. The ids are
  // read while the gate is closed, so they can't come from the server.
  const id = shown()[0]!.id
  const partIDs = page.sync().data.part[id]!.map((part) => part.id)
  gate.resolve()
  await sending

  const [message, ...others] = await stored()
  expect([message?.info.id, others]).toEqual([id, []])
  // The filter drops parts that the server may have added itself. The three that remain must have
  // the page's ids and order, and `toMatchObject` also fails if their number differs.
  expect(message?.parts.filter((part) => partIDs.includes(part.id))).toMatchObject([
    { type: "text", text: "看 @docs/a.md now" },
    {
      url: `file://${encodeURI(server.directory)}/docs/a.md`,
      source: { text: { value: "@docs/a.md", start: 2, end: 12 } }
    },
    { mime: "image/png", url: PIXEL }
  ])
  await expect.poll(working).toBe(false)
  // The message shown early and the one reported by the server share an id, so they must merge
  // into one.
  expect(shown()).toHaveLength(1)
  expect(page.server().sdk.lastSentModel.current()).toEqual({ providerID: "scripted", modelID: "m1" })
})

test("a refused prompt returns to its session, even if the user has left it, unless the user has typed since", async () => {
  const { server, network, page, shown, working, sessionID } = await open()
  network.answer = (request) => (isPost(request) ? refusal() : undefined)
  const prompt = await richPrompt(page)
  page.prompt.set(prompt)
  page.prompt.context.add({ type: "file", path: "docs/a.md", comment: "太长" })

  const first = page.handleSubmit()
  expect(page.prompt.context.items()).toEqual([])
  await first
  expect(page.prompt.current()).toEqual(prompt)
  expect(page.prompt.context.items()).toMatchObject([{ comment: "太长" }])
  expect([shown(), working(), notices()]).toEqual([[], false, ["no"]])

  // Typing while the post is under way makes `isReplaced` true, so `restore` leaves the editor
  // alone and "x" stays.
  const second = page.handleSubmit()
  page.type("x")
  await second
  expect(page.text()).toBe("x")

  const other = await createSession(server)
  const gate = Promise.withResolvers<Response>()
  network.answer = (request) => (isPost(request) ? gate.promise : undefined)
  const third = page.handleSubmit()
  // The refusal arrives while another session is open. `restore` writes to the prompt state it was
  // taken from, so "x" must be missing here and present again in the first session.
  page.show(other)
  await expect.poll(() => page.location.pathname).toContain(other)
  gate.resolve(refusal())
  await third
  expect(page.text()).toBe("")
  page.show(sessionID)
  await expect.poll(page.text).toBe("x")
})

test("a prompt whose response was lost is never sent twice", async () => {
  const { server, network, page, stored } = await open()
  await server.model.say("一", "二")
  // Only the post loses its answer. `isStored` can still ask the server, finds the message, and
  // the send counts as successful without any notice.
  network.answer = (request) =>
    isPost(request) ? fetch(request).then(() => Promise.reject(new TypeError())) : undefined
  page.type("第一问")
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual(["", []])

  const mend = loseAnswer(network)
  page.type("第二问")
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual(["第二问", ["无法连接服务器，请在恢复连接后重新发送。"]])
  mend()
  // The content is unchanged, so its checksum matches the noted one and the earlier id is used
  // again. The server already has that message, so the count stays at 2, one for each question.
  await page.handleSubmit()
  expect([page.text(), network.posts, (await stored()).length]).toEqual(["", 2, 2])
  expect(notices()[0]).toContain("已经送达")
})

test("a prompt that has never reached the server is sent again without an error in the console", async () => {
  const { server, network, page, stored } = await open()
  await server.model.say("一", "二")
  const failed: string[] = []
  // Two rounds, because the question whether the message has arrived meets a session without
  // messages in the first and one with a message in the second.
  for (const text of ["第一问", "第二问"]) {
    network.answer = () => Promise.reject(new TypeError("Failed to fetch"))
    page.type(text)
    await page.handleSubmit()
    // Collects each answer with an error status, since a browser writes those to its console.
    // Asking for a message that isn't stored must therefore not end in such an answer.
    network.answer = async (request) => {
      const answer = await fetch(request)
      if (!answer.ok) failed.push(request.url)
      return answer
    }
    await page.handleSubmit()
    await expect.poll(async () => (await stored()).at(-1)?.parts[0]).toMatchObject({ text })
  }
  expect(failed).toEqual([])
})

test("a missing or damaged attachment is named, and the prompt stays", async () => {
  const { page, network, working } = await open()
  page.prompt.set([
    textPart("看图"),
    { type: "image", id: "1", filename: "图.png", mime: "image/png", blob: { id: "gone" } }
  ])
  await page.handleSubmit()
  expect([page.text(), network.posts, working(), notices()]).toEqual([
    "看图",
    0,
    false,
    [expect.stringContaining("图.png")]
  ])

  // The store accepts this address, but its content can't be read as an image, so the damage comes
  // to light only when the prompt is sent.
  const blob = await page.platform.draftStore.putAddress("data:image/png;base64,iVBORw==")
  page.prompt.set([textPart("看图"), { type: "image", id: "2", filename: "图 1.0.png", mime: "image/png", blob }])
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual([
    "看图",
    [expect.stringContaining("无法读取图片“图 1.0.png”"), expect.anything()]
  ])
})

test("all notices about a missing folder disappear when the folder is back and a prompt was sent", async () => {
  const { server, page, network } = await open()
  const missing = { name: "BadRequest", data: { message: "No such folder", folder: server.directory } }
  network.answer = (request) => (isPost(request) ? Response.json(missing, { status: 400 }) : undefined)
  page.prompt.set([textPart("改引言")])
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual(["改引言", [expect.stringContaining("找不到文件夹")]])
  const other = { ...missing, data: { folder: "/另一篇" } }
  // Adds a second notice for the session's folder and one for another folder. After a successful
  // send, `dismissFolderNotices` gets only the session's directory, so the other notice must
  // remain.
  for (const error of [missing, other]) showFailure("请求失败", error, () => "", error.data.folder)
  network.answer = () => undefined
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual(["", ["/另一篇"]])
})

test("a prompt that is too large for the server is refused with advice, if possible before it is sent", async () => {
  const { page, network } = await open()
  network.answer = (request) => (isPost(request) ? Response.json({ name: "BadRequest" }, { status: 413 }) : undefined)
  page.prompt.set(await richPrompt(page))
  await page.handleSubmit()
  expect([page.text(), notices()]).toEqual(["看 @docs/a.md now", [expect.stringContaining("75 MB")]])

  // A spy of its own, because `network.posts` already includes the post that was answered with
  // 413.
  const posted = vi.fn()
  network.answer = (request) => void (isPost(request) && posted())
  // 80,000,000 bytes exceed 75 MB by either reading, as 75 × 1,048,576 is 78,643,200.
  const url = URL.createObjectURL(new Blob([new Uint8Array(80_000_000)]))
  const scan = {
    type: "image",
    id: "1",
    filename: "扫描.pdf",
    mime: "application/pdf",
    blob: { id: url, url }
  } as const
  page.prompt.set([textPart("读"), scan])
  await page.handleSubmit()
  expect(page.text()).toBe("读")
  expect(posted).not.toHaveBeenCalled()
})

test("a draft becomes one session, even after a failed preparation, and keeps text that is typed meanwhile", async () => {
  const { server, page } = await open({ draft: true })
  await server.model.say("好的")
  const steps: string[] = []
  let prepare = async (): Promise<void> => Promise.reject(new Error("面板未就绪"))
  // The listener reads `prepare` anew for each event, so the assignment further down takes effect
  // without another registration.
  onTestFinished(listenTo("quorvel:session-prepare", ({ register }) => register(prepare)))
  onTestFinished(listenTo("quorvel:session-created", () => steps.push("created")))

  page.type("写引言")
  await page.handleSubmit()
  expect([page.text(), notices(), page.tabs.store[0]?.type]).toEqual(["写引言", ["面板未就绪"], "draft"])

  prepare = async () => {
    steps.push("prepared")
    // Another conversation must not start in this draft.
    expect(page.tabs.findBlankDraft(() => true)).toBeUndefined()
    // Submits again while the first submit is still preparing its session. This must not create a
    // second one, which the single "created" step and the comparison of tabs with sessions check.
    page.type("还有")
    await page.handleSubmit()
  }
  // The microtask lets the other listeners of this event finish first, so the text is typed once
  // they have dealt with the new session.
  onTestFinished(listenTo("quorvel:session-created", () => queueMicrotask(() => page.type("还有结论"))))
  await page.handleSubmit()

  const sessions = (await server.client.session.list()).data
  expect(page.tabs.store).toMatchObject(sessions.map(({ id }) => ({ type: "session", sessionId: id })))
  expect([steps, page.text()]).toEqual([["prepared", "created"], "还有结论"])
  expect(await userMessages(server, sessions[0]!.id)).toMatchObject([{ parts: [{ text: "写引言" }] }])
})

test("a refused first prompt is restored in the new session", async () => {
  const { network, page } = await open({ draft: true })
  network.answer = (request) => (isPost(request) ? refusal() : undefined)
  page.type("写引言")
  await page.handleSubmit()
  expect([page.tabs.current()?.type, page.text()]).toEqual(["session", "写引言"])
})

test("sending waits for the worktree, and the prompt returns if it is stopped or the worktree fails", async () => {
  const { server, network, page, working, shown } = await open()
  const { sdk } = page.server()
  const create = async () => ({ directory: server.directory })
  // The session's own folder plays the worktree. It stays pending after `create` resolves, until
  // an event reports it as ready or failed.
  await sdk.worktrees.create(server.directory, create)
  page.type("开始")

  const stopped = page.handleSubmit()
  // The page of a new session requests the activity in its directory.
  await page.server().sync.session.activity.refresh(server.directory)
  // The server knows of no work in this session yet, but its answer must not end the state that
  // `expectRun` set. The text is visible already, because `sendTo` shows a message before it waits
  // for a pending worktree.
  expect([working(), shown().map(({ id }) => page.sync().data.part[id])]).toMatchObject([true, [[{ text: "开始" }]]])
  // Stopping ends the wait with "cancelled" rather than an error, so the prompt returns without a
  // notice.
  await page.abort()
  await stopped
  expect([page.text(), working(), shown(), notices()]).toEqual(["开始", false, [], []])

  const failed = page.handleSubmit()
  sdk.event.emit(server.directory, { id: "1", type: "worktree.failed", properties: { message: "磁盘已满" } })
  await failed
  expect([page.text(), network.posts, notices()]).toEqual(["开始", 0, ["磁盘已满"]])

  // The event arrives before the response.
  await sdk.worktrees.create(server.directory, () => {
    sdk.event.emit(server.directory, { id: "2", type: "worktree.ready", properties: { name: "w" } })
    return create()
  })
  await page.handleSubmit()
  expect(network.posts).toBe(1)
})

test("stopping also ends a prompt that reaches the server later", async () => {
  const { server, network, page, working } = await open()
  // Nothing in this test opens the gate, so the turn can't finish by itself and only an
  // interruption can end it.
  await server.model.say([{ gate: "answer" }, "好的"])
  const gate = Promise.withResolvers<void>()
  network.answer = (request) => (isPost(request) ? gate.promise.then(() => fetch(request)) : undefined)
  page.prompt.set(await richPrompt(page))
  const sending = page.handleSubmit()
  await expect.poll(() => network.posts).toBe(1)
  // The server doesn't have the prompt yet, so this request to stop finds nothing to end.
  // `stopSession` also marks the prompt, and `send` interrupts once more after it has arrived.
  await page.abort()
  gate.resolve()
  await sending
  await expect.poll(async () => (await server.client.session.status()).data).toEqual({})
  await expect.poll(working).toBe(false)
})

test("an image stays readable while its prompt waits long for the worktree", async () => {
  const { server, page, stored } = await open()
  const { sdk } = page.server()
  await sdk.worktrees.create(server.directory, async () => ({ directory: server.directory }))
  await server.model.say("好的")
  // Only these two functions are replaced, so requests to the real server still work while the
  // clock is moved forward.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  onTestFinished(() => void vi.useRealTimers())
  page.prompt.set(await richPrompt(page))
  await vi.advanceTimersByTimeAsync(1_000)
  const sending = page.handleSubmit()
  // Three minutes pass with the prompt waiting. `sendTo` calls `openBlobs` only after the wait,
  // and the image must still be available then.
  await vi.advanceTimersByTimeAsync(3 * 60_000)
  vi.useRealTimers()
  sdk.event.emit(server.directory, { id: "1", type: "worktree.ready", properties: { name: "w" } })
  await sending
  expect(notices()).toEqual([])
  expect((await stored())[0]?.parts).toContainEqual(expect.objectContaining({ url: PIXEL }))
})

test("a command counts as sent while its turn is still running, and a shell command leaves the attachments in the editor", async () => {
  const { server, page, stored, working } = await open(
    {},
    { config: { command: { 润色: { template: "请润色：$ARGUMENTS" } } } }
  )
  await expect.poll(() => page.sync().data.command.map(({ name }) => name)).toContain("润色")
  await server.model.say([{ gate: "answer" }, "好的"])
  page.type("/润色 摘要")
  // That this resolves at all is part of the test: the gate is still closed, so the turn can't
  // have ended.
  await page.handleSubmit()
  await expect.poll(stored).toMatchObject([{ parts: [{ text: "请润色：摘要" }] }])
  // A browser allows six connections to a server, and a turn may take hours.
  const commands = async () => (await server.relay.requests()).filter(({ url }) => /\/command\b/.test(url))
  // The command's request must be closed although its turn goes on, or a few long turns would use
  // up the browser's connections.
  await expect.poll(async () => (await commands()).some(({ isOpen }) => isOpen)).toBe(false)
  await server.model.open("answer")
  await expect.poll(working).toBe(false)

  const image = (await richPrompt(page)).at(-1)!
  page.prompt.setMode("shell")
  page.prompt.set([textPart("echo 你好"), image])
  await page.handleSubmit()
  // `takePrompt` got the image as `left`, so the editor holds the empty default text followed by
  // the image, and the mode is back to normal.
  expect([page.prompt.mode(), page.prompt.current()]).toEqual(["normal", [textPart(""), image]])
  await expect.poll(working).toBe(false)
  expect([(await stored()).length, notices()]).toEqual([2, []])
})

test("a follow-up gets its id when it is sent, and neither a retry nor a second window sends it again", async () => {
  const queue: FollowupDraft[] = []
  const { server, network, page, stored } = await open({
    shouldQueue: () => true,
    onQueue: (draft) => queue.push(draft)
  })
  await server.model.say("好的")
  page.type("然后写结论")
  await page.handleSubmit()
  const draft = queue[0]!
  expect([page.text(), network.posts, draft.messageID]).toEqual(["", 0, undefined])
  const send = () =>
    sendFollowupDraft({
      server: page.server(),
      sessionID: draft.sessionID,
      read: async () => draft,
      openBlobs: page.platform.draftStore.openBlobs,
      optimisticBusy: true,
      // Stores the id in the draft before the post, so the next call of `send` reads it and can
      // ask for that message.
      onAttempt: async (id) => void (draft.messageID = id)
    })

  const mend = loseAnswer(network)
  // Both start together. The first posts and loses its answer, and the second resolves to false
  // because the draft is already being sent.
  expect(await Promise.allSettled([send(), send()])).toMatchObject([{ status: "rejected" }, { value: false }])
  mend()
  expect([await send(), await send(), network.posts]).toEqual([true, true, 1])
  expect(await stored()).toMatchObject([{ info: { id: draft.messageID } }])
})

test("a panel's request is sent without changing the editor, and resolves to whether it was sent", async () => {
  const onSubmit = vi.fn()
  const { server, network, page, sessionID, stored } = await open({ onSubmit })
  await server.model.say("好的")
  page.type("我的草稿")
  page.prompt.context.add({ type: "file", path: "docs/a.md", comment: "太长" })
  function ask() {
    return sendRequest("quorvel:latex-compile-fix", {
      sessionID,
      action: "修复",
      projectID: "p",
      isCurrent: () => true
    })
  }

  network.answer = (request) => (isPost(request) ? refusal() : undefined)
  const refused = ask()
  page.type("我的草稿x")
  // Array elements are evaluated from left to right, so the second `ask` runs while the first is
  // still under way and gets undefined instead of a promise.
  expect([ask(), await refused]).toEqual([undefined, false])
  network.answer = () => undefined
  expect(await ask()).toBe(true)
  // Two, for the refused request and the successful one. The request made in between was not taken
  // up.
  expect(onSubmit).toHaveBeenCalledTimes(2)

  expect([page.text(), page.prompt.context.items().length]).toEqual(["我的草稿x", 1])
  const sent = JSON.stringify(await stored())
  expect(sent).toContain("修复 @LaTeX")
  expect(sent).not.toContain("太长")
})

test("a conversation record is one message that starts no turn, even if its first write fails", async () => {
  const { server, network, page, sessionID, stored } = await open()
  const note = { text: "请谈谈方法", agent: undefined, model: undefined }
  const record = createConversationRecord(page.server().sdk.client, { sessionID, directory: server.directory }, note)
  // Refuses each request, not only posts of prompts, because the record is written in a different
  // way.
  network.answer = refusal
  await expect(record("发送中")).rejects.toThrow("no")
  network.answer = () => undefined
  await record("发送中")
  await record("已接收")
  // The second state replaces the first in the same part, so "发送中" is gone and no second message
  // exists.
  expect(await stored()).toMatchObject([{ parts: [{ text: "请谈谈方法\n\n已接收", ignored: true }] }])
  expect(await server.model.requests()).toEqual([])
})

test("a draft can start in a new worktree", async () => {
  const { server, page } = await open({ draft: true, newSessionWorktree: "create" })
  const sessionID = await createSession(server, { title: "git" })
  // A worktree needs a repository with a commit. `docs/a.md` gives it something to commit, and the
  // name and address are passed along because the machine may have none configured.
  const command = "git init -q && git add . && git -c user.name=t -c user.email=t@t commit -qm first"
  await server.client.session.shell({ sessionID, agent: "build", command })
  // The running instance was started before the folder became a repository. The next request
  // starts a new one, which finds it.
  await server.client.instance.dispose()
  await server.model.say("好的")
  page.type("写引言")
  await page.handleSubmit()

  expect(notices()).toEqual([])
  const [directory] = (await server.client.worktree.list()).data
  const [session] = (await server.client.session.list({ directory })).data
  expect(session?.directory).toBe(directory)
  expect(await userMessages(server, session!.id)).toMatchObject([{ parts: [{ text: "写引言" }] }])
})

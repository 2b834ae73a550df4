/*
 * Runs a LaTeX tab in a real browser against a test service and compares what the tab shows and
 * reports with what the service has stored. A test usually starts a service, opens one or more
 * tabs on it, types, and then disturbs the connection, the sign-in, the disk or the stored file.
 * The first group covers text shared through a session, the second saving when no session is
 * available; the others cover following the workbench and actions on files. Replies and automatic
 * saves arrive later, so their results are polled, while effects that must be immediate are
 * checked directly.
 */
import { afterEach, describe, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { SYNC_TIMEOUT_MS } from "#renderer/latex/source/shared/session.ts"
import zh from "#renderer/latex/source/texts/zh.ts"
import { REFUSED, startLatexProject } from "#renderer/test/latex/service.ts"
import { mountLatexTab, openLatexTab } from "#renderer/test/latex/tab.tsx"

/**
 * The texts are short so that offsets can be counted by hand: "引言。" has three UTF-16 units, so
 * text typed after it begins at offset 3. The image stands for files that are shown as an asset
 * and not as text.
 */
const FILES = { "main.tex": "引言。", "ch/一.tex": "方法。", "fig/a.png": "\0" }
/**
 * The general message for a refused or failed request. Errors with a cause of their own are
 * compared with entries of `zh`.
 */
const FAILED = "操作未能完成，请重试。"

const press = (name: string) => page.getByRole("button", { name }).click()

async function openTab({ isShared = true } = {}) {
  const service = await startLatexProject(FILES)
  // Must be set before the tab opens, since the tab asks for its ticket while opening. The refusal
  // lasts until a test installs another implementation, which is how some tests let sharing begin
  // later.
  if (!isShared) service.latex.collaboration.mockResolvedValue(REFUSED)
  return { service, latex: service.latex, tab: await openLatexTab(service) }
}

/** Skips the delays in `start` with fake timers. */
async function withoutDelays<Result>(start: () => Promise<Result>) {
  // Only timeouts are faked. They must be replaced before `start` runs, or its delays would be set
  // on the real clock and not be skipped.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  const result = start()
  // Fires each timeout that is due within the sync limit, including those set by earlier ones on
  // the way. The result is awaited only after the real clock is back, so that it may still depend
  // on real network traffic.
  await vi.advanceTimersByTimeAsync(SYNC_TIMEOUT_MS)
  vi.useRealTimers()
  return result
}
// A test that fails inside `withoutDelays` doesn't reach the reset there, and the next tests would
// then wait on a clock that stands still.
afterEach(() => vi.useRealTimers())

describe("a shared text", () => {
  test("is stored automatically, even while a colleague keeps typing, and two tabs share one socket", async () => {
    const { service, latex, tab } = await openTab()
    const twin = await openLatexTab(service)
    const other = await openLatexTab(service, { preferredPath: "ch/一.tex" })
    // Three tabs are open by now, two on the same text and one on another, yet the service counts
    // a single socket.
    expect([other.state.content, await service.openSockets()]).toEqual(["方法。", 1])

    // This letter lies outside the basic plane and takes two UTF-16 units, so an offset counted in
    // characters instead of units would damage the text.
    tab.type("𝑥")
    // Checked without waiting: the twin has the same text at once, before anything has been
    // stored.
    expect([tab.reported.dirty, twin.state.content]).toEqual([true, "引言。𝑥"])
    await expect.poll(() => tab.reported.dirty).toBe(false)
    const stored = await service.read("main.tex")
    expect(stored.content).toBe("引言。𝑥")
    await expect.poll(() => tab.state.version).toBe(stored.version)

    twin.unmount()
    const peer = await service.openPeer("main.tex")
    // An insertion every 20 ms leaves no quiet moment, so a save that waited for the text to stop
    // changing would not finish.
    const typing = setInterval(() => peer.insert(0, "同"), 20)
    await expect.poll(() => tab.state.content).toContain("同")
    // A colleague's input isn't the user's unsaved work, so it must not make the tab count as
    // dirty.
    expect(tab.controller.dirty()).toBe(false)
    tab.type("结论")
    const isSaved = await tab.controller.save()
    clearInterval(typing)
    // The colleague inserts at the start and the number of insertions varies, so only the end of
    // the stored text is fixed.
    expect([isSaved, tab.state.error, await service.stored()]).toEqual([true, "", expect.stringMatching(/𝑥结论$/u)])
    expect(latex.save).not.toHaveBeenCalled()

    tab.unmount()
    other.unmount()
    // The twin was closed earlier. The socket may close only when the last of the tabs that share
    // it is gone.
    await expect.poll(service.openSockets).toBe(0)
  })

  test("can be renamed while a colleague types in it", async () => {
    const { service, latex, tab } = await openTab()
    // Taken before it is replaced for one call, so that the replacement can still carry out the
    // real rename.
    const rename = latex.renameFile.getMockImplementation()!
    latex.renameFile.mockImplementationOnce(async (...given) => {
      // Puts the colleague's change between the tab's request and the rename itself, the moment at
      // which a version read earlier is already outdated.
      await service.write("main.tex", "引言。新")
      return rename(...given)
    })
    tab.controller.setState({ renamePath: "论文.tex" })
    await tab.controller.renameFile()
    expect([tab.state.path, tab.state.error]).toEqual(["论文.tex", ""])
    await expect.poll(() => tab.state.content).toBe("引言。新")
  })

  test("loses no text if the token expires and another user signs in, and counts as unsaved until then", async () => {
    const { service, latex, tab } = await openTab()
    const peer = await service.openPeer("main.tex")
    await service.cut()
    await expect.poll(() => tab.state.syncStatus).not.toBe("synced")
    tab.type("离线")
    peer.insert(0, "同事")
    await service.expireToken()
    // The service now issues tickets for a different user than the one who typed the text. The tab
    // must not send the text under that name, so it reports an expired sign-in and goes on holding
    // the text.
    latex.collaboration.mockImplementation(async (id) => {
      const { ok, value } = await service.operations.collaboration(id)
      return { ok, value: { ...value, userID: "user-2" } }
    })
    await service.mend()
    await expect.poll(tab.controller.textProblem).toContain("登录已失效")
    tab.type("被拒")
    // Both must refuse: the text exists only in this tab, so neither a save may be reported as
    // done nor a deletion be prepared.
    expect([await tab.controller.save(), await tab.editor.prepareDelete()]).toEqual([false, false])

    // With the first user's tickets back, everything is merged: "同事" from the colleague, "引言。"
    // from the file, then "离线" and "被拒", typed before and after the refusal.
    latex.collaboration.mockImplementation(service.operations.collaboration)
    await expect.poll(tab.controller.dirty).toBe(false)
    expect([await service.stored(), tab.controller.textProblem()]).toEqual(["同事引言。离线被拒", ""])
  })

  test("shows an error while a full disk keeps it unsaved", async () => {
    const { service, tab } = await openTab()
    await service.fillDisk(true)
    // 50,000 characters of three bytes each are about 150 kB in UTF-8, so this can't pass as a
    // tiny change.
    tab.type("长".repeat(50_000))
    await expect.poll(tab.controller.textProblem).toContain("磁盘空间不足")
    const saving = withoutDelays(tab.controller.save)
    // `withoutDelays` runs up to its first await before it returns, so the save is already in
    // progress here. The disk error must stay visible during the attempt and not flicker away.
    expect([tab.state.saving, tab.controller.textProblem()]).toEqual([true, expect.stringContaining("磁盘")])
    expect([await saving, tab.controller.textProblem()]).toEqual([false, expect.stringContaining("磁盘")])
    await service.fillDisk(false)
    // No further save is requested: the text has to be stored by itself once there is space again.
    await expect.poll(() => [tab.controller.dirty(), tab.controller.textProblem()]).toEqual([false, ""])
  })

  test("whose file is deleted during typing is saved once the file is restored", async () => {
    const { service, tab } = await openTab()
    await tab.controller.openFile("ch/一.tex")
    await tab.ready()
    // The ID is read while the file still exists, because restoring it from the trash needs the ID
    // and not the path.
    const { id } = await service.read("ch/一.tex")
    await service.request("DELETE", "/files/ch/一.tex")
    tab.type("续")
    await expect.poll(tab.controller.textProblem).toContain("回收站")
    await tab.controller.restoreFile(id)
    // Restoring the file is enough. The text typed while it was in the trash is sent without
    // another save.
    await expect.poll(tab.controller.dirty).toBe(false)
    expect(await service.stored("ch/一.tex")).toBe("方法。续")
  })

  test("is saved when another file is opened; if that fails, the user is asked, and discarded text never reappears", async () => {
    const { service, tab } = await openTab()
    await openLatexTab(service, { preferredPath: "ch/一.tex" })
    tab.type("甲")
    // Opening another file saves the current one first, so "甲" is stored by the time this call
    // returns.
    await tab.controller.openFile("ch/一.tex")
    expect([tab.state.path, await service.stored()]).toEqual(["ch/一.tex", "引言。甲"])

    await tab.controller.openFile("main.tex")
    await tab.ready()
    await service.cut()
    await expect.poll(() => tab.state.syncStatus).not.toBe("synced")
    tab.type("不要")
    // The promise of `openFile` is dropped on purpose: it waits for the user's answer, which is
    // given only by the button press below. Awaiting it would block the test. The skipped time
    // lets the save give up, which leads to the question.
    await withoutDelays(async () => void tab.controller.openFile("fig/a.png"))
    await press("放弃更改")
    await expect.poll(() => tab.state.asset?.image).toBe(true)
    await service.mend()
    // Connecting a second time would reveal a session that still held the discarded text and sent
    // it on joining again.
    await service.cut().then(service.mend)
    await tab.controller.openFile("main.tex")
    await tab.ready()
    expect([tab.state.content, await service.stored()]).toEqual(["引言。甲", "引言。甲"])
  })

  // Each row has the button, the text expected afterwards, and the way the first tab ends. The
  // draft is "引言。草稿" and the stored text becomes "同事引言。", so both sides have changed since "引言。".
  test.for([
    ["使用已保存的版本", "同事引言。", "tab"],
    ["保留我的版本", "引言。草稿续", "window"]
  ])("is not changed by an old draft until the user selects %s", async ([choice, outcome, end]) => {
    const { service, latex, tab: first } = await openTab({ isShared: false })
    first.type("草稿")
    // When the window closes, components aren't unmounted, so the draft must also be written on
    // `pagehide`. The first tab stays mounted in this case.
    if (end === "window") dispatchEvent(new Event("pagehide"))
    else first.unmount()
    await service.write("main.tex", "同事引言。")
    latex.collaboration.mockImplementation(service.operations.collaboration)

    const tab = await openLatexTab(service)
    await press("稍后决定")
    tab.type("续")
    // Postponing the question keeps the draft editable, so "续" is added to it. Saving returns
    // false until a version has been chosen, and the colleague's text stays stored.
    expect([await tab.controller.save(), tab.state.content]).toEqual([false, "引言。草稿续"])
    expect(await service.stored()).toBe("同事引言。")
    await press(choice!)
    await expect.poll(tab.controller.dirty).toBe(false)
    expect([tab.state.content, await service.stored()]).toEqual([outcome, outcome])
  })

  test("takes a draft without a question if nobody else has written meanwhile", async () => {
    const { service, latex, tab: first } = await openTab({ isShared: false })
    first.type("草稿")
    first.unmount()
    latex.collaboration.mockImplementation(service.operations.collaboration)
    const tab = await openLatexTab(service)
    // The stored text is still "引言。", from which the draft was made. Only one side has changed, so
    // there is nothing to ask.
    await expect.poll(() => service.stored()).toBe("引言。草稿")
    expect([tab.state.content, tab.state.conflict]).toEqual(["引言。草稿", undefined])
  })

  test("takes a draft without a question if the service ended before it could acknowledge a part of it", async () => {
    const { service, tab: first } = await openTab()
    const peer = await service.openPeer("main.tex")
    const shared = first.controller.sharedText()!
    first.type("本文很新")
    // Once the colleague has the text, the service has it too. What it stores after the cut is
    // therefore a part of the first tab's own work and not a change by someone else.
    await expect.poll(() => peer.toString()).toBe("引言。本文很新")
    await service.cut()
    await expect.poll(() => service.stored()).toBe("引言。本文很新")
    // Removes the four units of "本文很新" that follow "引言。". With "结论" typed next, the draft is
    // "引言。结论", which differs from the stored text although nobody else has written.
    shared.delete(3, 4)
    first.type("结论")
    first.unmount()
    await service.mend()
    const tab = await openLatexTab(service)
    await expect.poll(() => service.stored()).toBe("引言。结论")
    expect([tab.state.content, tab.state.conflict]).toEqual(["引言。结论", undefined])
  })

  test("merges a draft with what a colleague has added after the service has ended with a part of it", async () => {
    const { service, tab: first } = await openTab()
    const peer = await service.openPeer("main.tex")
    first.type("fang")
    await expect.poll(() => peer.toString()).toBe("引言。fang")
    await service.cut()
    const shared = first.controller.sharedText()!
    // Replaces "fang" while the connection is cut: the four units after "引言。" go and "方法" takes
    // their place. The service knows only the first half of this edit.
    shared.delete(3, 4)
    first.type("方法")
    first.unmount()
    peer.insert(0, "同事")
    await service.mend()
    // Waits until the service has stored the colleague's addition together with the outdated
    // "fang", so that the draft meets a text changed on both sides.
    await expect.poll(() => service.stored()).toBe("同事引言。fang")
    const tab = await openLatexTab(service)
    // The merge keeps "同事" and still applies the deletion. Inserting the draft's words without it
    // would give "fang方法".
    await expect.poll(() => service.stored()).toBe("同事引言。方法")
    expect([tab.state.content, tab.state.conflict]).toEqual(["同事引言。方法", undefined])
    await expect.poll(tab.controller.dirty).toBe(false)
  })

  test("adds to a restored draft what is typed before the shared text arrives", async () => {
    const { service, tab: first } = await openTab()
    const peer = await service.openPeer("main.tex")
    await service.cut()
    first.type("草稿")
    first.unmount()
    peer.insert(0, "同事")
    await service.mend()
    await expect.poll(() => service.stored()).toBe("同事引言。")
    const { promise, resolve } = Promise.withResolvers<void>()
    const { collaboration } = service.operations
    // Holds back only the next ticket, so that the draft is shown and can be edited while the
    // shared text is still on its way.
    service.latex.collaboration.mockImplementationOnce((id) => promise.then(() => collaboration(id)))
    const tab = await mountLatexTab(service)
    await expect.poll(() => tab.state.content).toContain("草稿")
    tab.type("早")
    resolve()
    await tab.ready()
    // "早" was typed on top of the draft before the session existed. Both have to be added to the
    // colleague's newer text, each of them once.
    await expect.poll(() => service.stored()).toBe("同事引言。草稿早")
  })

  test("keeps a draft of a text that is too long for the browser's storage", async () => {
    const { service, tab: first } = await openTab()
    const long = "a".repeat(3_000_000)
    first.type(long)
    // The long part must be stored before the cut, so that only "末" is left for the draft.
    await expect.poll(first.controller.dirty).toBe(false)
    await service.cut()
    first.type("末")
    first.unmount()
    const draft = () => localStorage.getItem(`quorvel.latex.draft.user-1/${service.id}/main.tex`)
    expect(draft()).not.toBeNull()
    await service.mend()
    const tab = await openLatexTab(service)
    // Comparing the end is enough and keeps a failure message short: "a" comes from the text saved
    // earlier, "末" from the draft.
    await expect.poll(async () => (await service.stored()).slice(-2)).toBe("a末")
    await expect.poll(tab.controller.dirty).toBe(false)
    expect(draft()).toBeNull()
  })

  test("has a draft only once that was stored before the text could be joined", async () => {
    const { service, latex, tab: first } = await openTab()
    await service.cut()
    first.type("草稿")
    first.unmount()
    // With the ticket refused, the second tab stores the draft as a plain save. Its shared text
    // begins only later, when the draft is already part of the file.
    latex.collaboration.mockResolvedValue(REFUSED)
    const tab = await openLatexTab(service)
    await expect.poll(() => service.stored()).toBe("引言。草稿")
    latex.collaboration.mockImplementation(service.operations.collaboration)
    await service.mend()
    // Applying the draft again on joining would give "引言。草稿草稿".
    await expect.poll(() => tab.controller.sharedText()?.toString()).toBe("引言。草稿")
  })

  test("replaces a draft from before a crash that lacks the last words", async () => {
    const { service, tab: first } = await openTab()
    const key = `quorvel.latex.draft.user-1/${service.id}/main.tex`
    first.type("绿地")
    // Has the draft written at once, so it can be read on the next line. It holds "引言。绿地" without
    // the words that follow.
    dispatchEvent(new Event("pagehide"))
    const draft = localStorage.getItem(key)!
    first.type("降温")
    await first.controller.save()
    first.unmount()
    // Put back after the tab has closed, as if a crash had kept the draft from being removed. The
    // stored text "引言。绿地降温" already contains it, so restoring it would lose "降温".
    localStorage.setItem(key, draft)
    const tab = await openLatexTab(service)
    expect([tab.state.content, tab.state.conflict]).toEqual(["引言。绿地降温", undefined])
  })

  // Each row has the others' text, the text expected to be stored, and a part of the test's name.
  // In the last row "同" and "早" were both added right after "引言。", so their order is open and the
  // user has to be asked.
  test.for([
    ["引言。", "引言。早", "keeps"],
    ["同事引言。", "同事引言。早", "is merged with"],
    ["引言。同", "引言。同", "asks about"]
  ])("that others have changed to %j %s what was typed before it arrived", async ([theirs, outcome]) => {
    const service = await startLatexProject(FILES)
    const { promise, resolve } = Promise.withResolvers<void>()
    const { collaboration } = service.operations
    service.latex.collaboration.mockImplementationOnce((id) => promise.then(() => collaboration(id)))
    const tab = await mountLatexTab(service)
    await expect.poll(() => tab.state.content).toBe("引言。")
    tab.type("早")
    if (theirs !== "引言。") await service.write("main.tex", theirs!)
    resolve()
    await tab.ready()
    // The two differ when the typed "早" could be added. In the last row both are "引言。同": the tab
    // then keeps "引言。早", offers the others' text as a conflict, and the stored text doesn't
    // change.
    const isDecided = theirs !== outcome
    expect([tab.state.content, tab.state.conflict?.content]).toEqual(
      isDecided ? [outcome, undefined] : ["引言。早", theirs]
    )
    await expect.poll(() => service.stored()).toBe(outcome)
  })

  test("is replaced by the file itself if the server doesn't answer, and joined when it does", async () => {
    const service = await startLatexProject(FILES)
    // Even with a valid ticket no connection can be made, so the tab has to give up waiting for
    // the shared text.
    await service.cut()
    const ticket = Promise.withResolvers<Awaited<ReturnType<typeof service.operations.collaboration>>>()
    service.latex.collaboration.mockReturnValue(ticket.promise)
    const tab = await mountLatexTab(service)
    await expect.poll(() => tab.state.content).toBe("引言。")
    const answer = await service.operations.collaboration((await service.read("main.tex")).id)
    await withoutDelays(async () => {
      ticket.resolve(answer)
      // Lets the tab take the ticket and begin its wait on the fake clock. "早" is thus typed
      // during the wait, and "晚" further down after it has run out.
      await vi.advanceTimersByTimeAsync(0)
      tab.type("早")
    })
    tab.type("晚")
    await expect.poll(() => service.stored()).toBe("引言。早晚")

    await service.mend()
    // The words were stored through the file, so joining must recognize them and not insert them a
    // second time.
    await expect.poll(() => tab.controller.sharedText()?.toString()).toBe("引言。早晚")
    const peer = await service.openPeer("main.tex")
    peer.insert(0, "同事")
    tab.type("上")
    // Typing on both sides shows that the tab is really bound to the shared text and no longer
    // saves alone.
    await expect.poll(() => [tab.state.content, peer.toString()]).toEqual(["同事引言。早晚上", "同事引言。早晚上"])
  })

  test("is joined later if there was no ticket for it when the file was opened, once it has the last save", async () => {
    const { service, latex, tab } = await openTab({ isShared: false })
    tab.type("甲")
    // Claims success at once, while the real write follows 500 ms after the next ticket request.
    // For that time the service's text lacks "甲", which the tab believes to be saved. Joining too
    // early would show "引言。" and lose the letter.
    latex.save.mockImplementationOnce(async (...values) => {
      latex.collaboration.mockImplementation(async (id) => {
        setTimeout(() => service.operations.save(...values), 500)
        return service.operations.collaboration(id)
      })
      return { ok: true, value: { version: values[3] + 1 } }
    })
    // Joining needs another ticket request and then the delayed write, so the wait is longer than
    // the default.
    await vi.waitUntil(tab.controller.sharedText, 10_000)
    expect(tab.controller.sharedText()?.toString()).toBe("引言。甲")
  })
})

// The ticket is refused throughout this group, so text is stored by `latex.save` and changes by
// others are noticed only by comparing with the stored file.
describe("without a session", () => {
  test("one save includes text typed during it, and a lost answer doesn't cause a conflict with the user's own text", async () => {
    const { service, latex, tab } = await openTab({ isShared: false })
    // The service does store the text, but the tab is told that it failed. Its next attempt then
    // meets a newer version that is the user's own.
    const loseAnswer: typeof service.operations.save = (...values) =>
      service.operations.save(...values).then(() => REFUSED)
    latex.save.mockImplementationOnce(loseAnswer)
    tab.type("甲")
    const saves = [tab.controller.save(), tab.controller.save()]
    tab.type("乙")
    expect([await Promise.all(saves), await service.stored()]).toEqual([[true, true], "引言。甲乙"])
    // Two requests serve both calls, the lost answer and the letter typed meanwhile.
    expect(latex.save).toHaveBeenCalledTimes(2)

    latex.save.mockImplementationOnce(loseAnswer)
    // The tab can't look up what was stored either, so it must report a failure although "丙" has
    // arrived. The next save has to recognize "丙" as the user's own and add only "丁".
    latex.read.mockRejectedValueOnce(new Error("offline"))
    tab.type("丙")
    expect([await tab.controller.save(), tab.controller.textProblem()]).toEqual([false, zh["quorvel.latex.saveFailed"]])
    tab.type("丁")
    expect([await tab.controller.save(), await service.stored()]).toEqual([true, "引言。甲乙丙丁"])
  })

  test("letters of an IME composition are stored only when it has ended", async () => {
    const { service, tab } = await openTab({ isShared: false })
    tab.controller.setState({ composing: true })
    tab.type("jielun")
    // The Latin letters are only an intermediate state of the input method. Saving returns false
    // and stores nothing until the composition ends.
    expect([await tab.controller.save(), await service.stored()]).toEqual([false, "引言。"])
    tab.controller.setState({ composing: false })
    expect([await tab.controller.save(), await service.stored()]).toEqual([true, "引言。jielun"])
  })

  test("a failed save is repeated until the service answers", async () => {
    const { service, latex, tab } = await openTab({ isShared: false })
    // Covers both ways to fail: an answer that refuses and a request that gets no answer. The save
    // is then repeated without being asked for.
    latex.save.mockResolvedValueOnce(REFUSED).mockRejectedValueOnce(new Error("offline"))
    tab.type("甲")
    expect([await tab.controller.save(), tab.controller.textProblem()]).toEqual([false, zh["quorvel.latex.saveFailed"]])
    await expect.poll(tab.controller.dirty).toBe(false)
    expect([await service.stored(), tab.controller.textProblem()]).toEqual(["引言。甲", ""])
  })

  test("a full disk causes its own error, for a save and for an upload", async () => {
    const { service, tab } = await openTab({ isShared: false })
    const long = "长".repeat(50_000)
    await service.fillDisk(true)
    await tab.controller.transfers.upload([{ path: "长.tex", file: new File([long], "any") }])
    expect(tab.state.error).toBe(zh["quorvel.latex.diskFull"])
    // Removes the upload's message, so that the next check depends on the save alone.
    tab.controller.setState({ error: "" })
    tab.type(long)
    expect([await tab.controller.save(), tab.controller.textProblem()]).toEqual([false, zh["quorvel.latex.diskFull"]])
  })

  test("unsaved text is stored as a draft, which is saved and removed once the service answers", async () => {
    const { service, latex, tab: first } = await openTab({ isShared: false })
    const draft = () => localStorage.getItem(`quorvel.latex.draft.user-1/${service.id}/main.tex`)
    latex.save.mockResolvedValue(REFUSED)
    first.type("未存")
    await expect.poll(draft).toContain("引言。未存")
    first.unmount()
    latex.save.mockImplementation(service.operations.save)
    await openLatexTab(service)
    await expect.poll(() => service.stored()).toBe("引言。未存")
    // The draft may go only after the text is stored, and it must go then, or it would be offered
    // again at the next opening.
    await expect.poll(draft).toBeNull()
  })

  test("text by others is never overwritten without asking", async () => {
    const { service, tab } = await openTab({ isShared: false })
    await service.write("main.tex", "别处")
    tab.type("我的")
    expect([await tab.controller.save(), await tab.editor.prepareReview()]).toEqual([false, false])
    // The conflict is shown as a question of its own, so the general error stays empty. "别处"
    // remains stored until the user decides.
    expect([tab.state.conflict?.content, tab.state.error, await service.stored()]).toEqual(["别处", "", "别处"])
    await press("保留我的版本")
    // Keeping the own version replaces the other text as a whole; nothing is merged without a
    // session.
    await expect.poll(() => service.stored()).toBe("引言。我的")

    await service.write("main.tex", "又改")
    tab.type("再")
    await tab.controller.save()
    await press("使用已保存的版本")
    await expect.poll(() => [tab.state.content, tab.controller.dirty()]).toEqual(["又改", false])
  })

  test("unsaved text survives a review outcome, a failed refresh and the file's deletion, but not discarding it", async () => {
    const { service, latex, tab } = await openTab({ isShared: false })
    await tab.controller.openFile("ch/一.tex")
    const outcome = { files: [{ path: "ch/一.tex", content: "审阅后", version: 1 }] }
    expect([await tab.editor.applyReview(outcome), tab.state.content]).toEqual([true, "审阅后"])
    tab.type("未存")
    // The first outcome could be applied because nothing was unsaved. Now "未存" would be lost, so
    // the same outcome is refused.
    expect(await tab.editor.applyReview(outcome)).toBe(false)

    // Not awaited, since the call waits for the answer to the question. Cancelling keeps the file
    // and its text open for the steps that follow.
    void tab.controller.openFile("main.tex")
    await press("取消")
    latex.files.mockResolvedValueOnce(REFUSED)
    tab.set({ revision: 1 })
    await expect.poll(() => tab.state.error).toBe(FAILED)
    const { id } = await service.read("ch/一.tex")
    await service.request("DELETE", "/files/ch/一.tex")
    tab.set({ revision: 2 })
    await expect.poll(tab.controller.textProblem).toBe(zh["quorvel.latex.deletedDraft"])
    expect([await tab.controller.save(), tab.state.content]).toEqual([false, "审阅后未存"])

    tab.editor.discard()
    tab.unmount()
    await service.request("POST", `/trash/${id}/restore`)
    // Neither "未存" nor "审阅后" returns: the draft was discarded, and the review outcome was given to
    // the tab but not written to the service.
    expect((await openLatexTab(service, { preferredPath: "ch/一.tex" })).state.content).toBe("方法。")
  })
})

describe("following the tab", () => {
  test("a hidden tab doesn't block reviews, and changes by tools neither reopen the file nor switch to another one", async () => {
    const service = await startLatexProject(FILES)
    const tab = await mountLatexTab(service, { active: false, preferredPath: "ch/一.tex" })
    // A tab that has not been shown loads nothing. It must still report that it isn't loading and
    // agree to a review, or it would hold up the workbench.
    expect([tab.reported.loading, await tab.editor.prepareReview()]).toEqual([false, true])
    expect(service.latex.project).not.toHaveBeenCalled()
    tab.set({ active: true })
    await tab.ready()
    await tab.controller.openFile("main.tex")
    await tab.ready()

    const shared = tab.controller.sharedText()
    await service.write("main.tex", "绪论。")
    await service.request("POST", "/rename", { old_path: "main.tex", new_path: "论文.tex" })
    tab.set({ revision: 1 })
    await expect.poll(() => [tab.state.path, tab.state.content]).toEqual(["论文.tex", "绪论。"])
    // Compares the object itself: the session continues under the new path. Opening the file again
    // would replace it.
    expect(tab.controller.sharedText()).toBe(shared)

    await tab.controller.openFile("ch/一.tex")
    await service.request("DELETE", "/files/ch/一.tex")
    tab.set({ revision: 2 })
    // The deleted file ends the selection with undefined. An entry for "论文.tex" after it would
    // mean that the tab had moved to another file by itself.
    await expect.poll(() => tab.selections).toEqual(["ch/一.tex", "main.tex", "论文.tex", "ch/一.tex", undefined])
    expect(tab.reported).toMatchObject({ title: "论文", loading: false })
  })

  test("when the window regains the focus, files that were deleted in another one disappear", async () => {
    const { service, tab } = await openTab()
    await service.request("DELETE", "/files/ch/一.tex")
    dispatchEvent(new FocusEvent("focus"))
    await expect.poll(() => tab.state.files.map(({ path }) => path)).toEqual(["fig/a.png", "main.tex"])
  })

  test("when the window regains the focus, a project that was deleted in another one shows an error", async () => {
    const { latex } = await openTab()
    latex.files.mockResolvedValue({ ok: false, code: "missing" })
    dispatchEvent(new FocusEvent("focus"))
    const problem = () => document.querySelector('[role="alert"]')?.textContent
    await expect.poll(problem).toContain(zh["quorvel.latex.projectMissing"])
  })

  test("without a session newer text is loaded, and of two files opened in a row the later one stays", async () => {
    const { service, latex, tab } = await openTab({ isShared: false })
    await service.write("main.tex", "绪论。")
    tab.set({ revision: 1 })
    await expect.poll(() => tab.state.content).toBe("绪论。")

    const slow = Promise.withResolvers<void>()
    // Holds back the image's answer until the second file is open. When it arrives late, it must
    // neither show an asset nor leave the tab loading.
    latex.read.mockImplementationOnce((...values) => slow.promise.then(() => service.operations.read(...values)))
    const overtaken = tab.controller.openFile("fig/a.png")
    await tab.controller.openFile("ch/一.tex")
    slow.resolve()
    await overtaken
    expect([tab.state.content, tab.state.asset, tab.state.loading]).toEqual(["方法。", undefined, false])
  })

  test("a project that can't be opened offers a retry, and an outdated PDF is reported", async () => {
    const service = await startLatexProject(FILES)
    service.latex.project.mockResolvedValueOnce({ ok: false, code: "missing" })
    // This refusal is used up by the second attempt, which hiding and showing the tab sets off.
    // The message therefore changes from the missing project to the general one, and the button
    // starts a third attempt that succeeds.
    service.latex.read.mockResolvedValueOnce(REFUSED)
    service.latex.pdf.mockResolvedValue({ ok: true, value: new Uint8Array(1), job: "j1" })
    const tab = await mountLatexTab(service)
    const problem = () => document.querySelector('[role="alert"]')?.textContent
    await expect.poll(problem).toContain(zh["quorvel.latex.projectMissing"])
    tab.set({ active: false })
    tab.set({ active: true })
    await expect.poll(problem).toContain(FAILED)
    expect(tab.reported).toMatchObject({ failed: true, loading: false })
    await press("刷新")
    await tab.ready()
    expect(tab.reported.failed).toBe(false)

    const { pdf } = tab.state
    service.latex.pdf.mockResolvedValueOnce(REFUSED)
    await tab.controller.refreshPDF()
    // A single refusal changes nothing. Only when the requests keep failing is the PDF marked as
    // outdated, and even then the old one stays visible.
    expect([tab.state.pdf, tab.state.pdfJob, tab.state.isPdfOutdated]).toEqual([pdf, "j1", false])
    service.latex.pdf.mockResolvedValue(REFUSED)
    await tab.controller.refreshPDF()
    expect([tab.state.pdf, tab.state.isPdfOutdated]).toEqual([pdf, true])
  })
})

describe("file actions", () => {
  test("files can be created, edited, renamed, made the main file, deleted and restored", async () => {
    const { service, latex, tab } = await openTab()
    const { controller, state } = tab
    controller.transfers.startCreate("file", "ch")
    controller.setState({ newPath: `${state.newPath}二.tex ` })
    await controller.transfers.create()
    await tab.ready()
    tab.type("实验。")
    await expect.poll(controller.dirty).toBe(false)

    // One path leaves the project, one has no text extension and one is taken. The tab must reject
    // them itself, without asking the service.
    const refused = { "../x.tex": "invalidPath", "x.pdf": "textExtension", "main.tex": "fileExists" } as const
    for (const [renamePath, reason] of Object.entries(refused)) {
      controller.setState({ renamePath })
      await controller.renameFile()
      expect(state.error).toBe(zh[`quorvel.latex.${reason}`])
    }
    expect(latex.renameFile).not.toHaveBeenCalled()
    controller.setState({ renamePath: "实验.tex" })
    await controller.renameFile()
    expect([state.path, state.error, await service.stored("实验.tex")]).toEqual(["实验.tex", "", "实验。"])
    // The request succeeds but says that nothing was renamed. The tab must then keep the old path
    // and not follow the requested one.
    latex.renameFile.mockResolvedValueOnce({ ok: true, value: { renamed: false } })
    controller.setState({ renamePath: "别名.tex" })
    await controller.renameFile()
    expect([state.path, state.error]).toEqual(["实验.tex", zh["quorvel.latex.renameIncomplete"]])

    // Makes "实验.tex" the main file. Its deletion is therefore blocked before any question is
    // asked, while "main.tex" can now be deleted.
    await controller.setMain()
    controller.requestDelete("实验.tex")
    expect([state.deletePath, state.error]).toEqual(["", zh["quorvel.latex.mainFileDeleteBlocked"]])
    await controller.openFile("main.tex")
    controller.requestDelete("main.tex")
    latex.deleteFile.mockRejectedValueOnce(new Error("offline"))
    await controller.deleteFile()
    // After a lost connection the file stays open and the tab isn't left in the saving state. The
    // deletion can be repeated without requesting it again.
    expect([state.error, state.saving, state.path]).toEqual([FAILED, false, "main.tex"])
    await controller.deleteFile()
    expect([state.path, state.trash, tab.selections.at(-1)]).toMatchObject(["", [{ path: "main.tex" }], undefined])
    await controller.restoreFile(state.trash[0]!.id)
    expect([state.trash, state.files.map(({ path }) => path)]).toEqual([[], expect.arrayContaining(["main.tex"])])
  })

  test("an upload reports each file, a retry adds to the counts, and closing the tab stops it", async () => {
    const { latex, tab } = await openTab()
    const { transfers } = tab.controller
    // Each file is a function, so its content is read only when its turn comes. The last part of
    // the test relies on this.
    const entries = (...paths: string[]) => paths.map((path) => ({ path, file: async () => new File(["文"], "any") }))
    const sent = () => latex.uploadFile.mock.calls.map(([, { path }]) => path)
    transfers.startCreate("folder")
    tab.controller.setState({ newPath: "图表" })
    await transfers.create()
    expect([transfers.state.folderToExpand, tab.state.createOpen]).toEqual(["图表", false])

    latex.uploadFile.mockRejectedValueOnce(new Error("offline"))
    await transfers.upload(entries("a.tex", "图表/.DS_Store", "图表\\b.tex", "图表/b.tex", "main.tex", "../c.tex"))
    // The backslash path is sent with a slash, so the following entry is a duplicate. ".DS_Store"
    // is dropped without a report, the main file and the path outside are rejected, and the
    // request for "a.tex" fails.
    expect(sent()).toEqual(["a.tex", "图表/b.tex"])
    expect(transfers.state.failed.map(({ reason }) => reason)).toEqual(["failed", "exists", "main-exists", "invalid"])
    latex.files.mockResolvedValueOnce(REFUSED).mockResolvedValueOnce(REFUSED)
    await transfers.retry()
    const notice = zh["quorvel.latex.refreshFilesFailed"]
    // Five of the six entries count, since ".DS_Store" is left out. "图表/b.tex" succeeded first and
    // "a.tex" in the retry, which gives two. The retry must add to these counts and not start
    // again from zero.
    expect(transfers.state).toMatchObject({ total: 5, completed: 5, succeeded: 2, uploading: false, notice })

    // Reading this file closes the tab. The upload has to stop there, so neither "e.tex" nor
    // "f.tex" is sent; the first three requests belong to the steps above.
    const closing = { path: "e.tex", file: async () => (tab.unmount(), new File([], "any")) }
    await transfers.upload([...entries("d.tex"), closing, ...entries("f.tex")])
    expect(sent().slice(3)).toEqual(["d.tex"])
  })
})

/*
 * Checks the prompt history, from the plain list functions up to the stored lists that several
 * windows share. The first three tests pass entries straight to the functions and need no storage.
 * The others mount the history on test platforms that share one disk, so each platform acts as a
 * separate window or a later start. Histories are cached by platform object, so reusing a platform
 * would return the same history and prove nothing about the disk.
 */
import { expect, test, vi } from "vitest"
import { prependHistoryEntry, type PromptHistoryEntry } from "#renderer/prompt/history/entries.ts"
import {
  type Browsing,
  canNavigateHistoryAtCursor,
  navigatePromptHistory
} from "#renderer/prompt/history/navigation.ts"
import { createPersistedPromptInputHistory } from "#renderer/prompt/history/prompt-history-store.ts"
import { isImage, promptText, textPart } from "#renderer/prompt/state/parts.ts"
import { createDisk, createTestPlatform, mountValue } from "#renderer/test/platform.tsx"

const entry = (text: string): PromptHistoryEntry => ({ prompt: [textPart(text)], comments: [] })
const texts = (entries: readonly PromptHistoryEntry[]) => entries.map(({ prompt }) => promptText(prompt))

test("blank prompts and direct repeats aren't added, and the oldest entry is dropped", () => {
  const comment = { id: "c", path: "a.md", selection: { start: 1, end: 1 }, comment: "太长", time: 0 }
  // The second 甲 repeats the newest entry and the whitespace is blank, so both are skipped. The
  // last 甲 is added, because only the newest entry, 乙, is compared. The entry with only a comment
  // isn't blank, and as the fifth one it pushes out 零.
  const added = [...["零", "甲", "甲", " \n", "乙", "甲"].map(entry), { ...entry(""), comments: [comment] }]
  const list = added.reduce<readonly PromptHistoryEntry[]>((list, next) => prependHistoryEntry(list, next, 4), [])
  expect(texts(list)).toEqual(["", "甲", "乙", "甲"])
})

test("the up key stops at the oldest entry, and the down key ends at the original text", () => {
  let browsing: Browsing | undefined
  let current = entry("草稿")
  // The indexes go 0, 1, then 2, which doesn't exist: that step returns undefined and `browsing`
  // stays at 1. Going down gives 0, then -1, where the saved draft comes back and `browsing` ends,
  // so the last step has nowhere to go.
  const shown = (["up", "up", "up", "down", "down", "down"] as const).map((direction) => {
    const step = navigatePromptHistory({ direction, entries: [entry("新"), entry("旧")], browsing, current })
    if (step) [browsing, current] = [step.browsing, step.entry]
    return step && `${promptText(step.entry.prompt)} ${step.cursor}`
  })
  expect(shown).toEqual(["新 start", "旧 start", undefined, "新 end", "草稿 end", undefined])
})

test.for([
  ["", 0, false, true],
  ["甲乙", 0, false, false],
  ["甲乙", 1, true, false],
  ["甲乙", 2, true, true]
] as const)("in %j at %i, browsing %s, the up key recalls a prompt: %s", ([text, cursor, isBrowsing, allowed]) => {
  expect(canNavigateHistoryAtCursor("up", text, cursor, isBrowsing)).toBe(allowed)
})

test("two windows that add entries at the same time lose none", async () => {
  const disk = createDisk()
  const open = async () =>
    (await mountValue(createPersistedPromptInputHistory, { platform: createTestPlatform({}, disk) })).value
  const one = await open()
  const two = await open()
  await Promise.all([one.add(entry("甲"), "normal"), two.add(entry("乙"), "normal"), one.add(entry("ls"), "shell")])
  // Runs an empty change on both lists, which brings in the entry that the other window wrote.
  await one.refresh()
  expect([texts(one.entries("normal")), texts(one.entries("shell"))]).toEqual([["乙", "甲"], ["ls"]])
})

test("what was typed in a conversation, or in the draft that became it, is forgotten with it", async () => {
  const disk = createDisk()
  const open = async () =>
    (await mountValue(createPersistedPromptInputHistory, { platform: createTestPlatform({}, disk) })).value
  const history = await open()
  await history.add({ ...entry("首条"), typedIn: "draft" }, "normal")
  // Rewrites `typedIn` from the draft's ID to the conversation's. Without this step, forgetting
  // "ses_1" would leave 首条 in the list.
  await history.moveToSession("draft", "ses_1")
  await history.add({ ...entry("别处"), typedIn: "ses_2" }, "normal")
  await history.add({ ...entry("ls"), typedIn: "ses_1" }, "shell")

  const later = await open()
  await later.forget("ses_1")
  expect([texts(later.entries("normal")), texts(later.entries("shell"))]).toEqual([["别处"], []])
})

test("an attachment is loaded when its entry is shown, not with the list", async () => {
  const disk = createDisk()
  const before = createTestPlatform({}, disk)
  const after = createTestPlatform({}, disk)
  const blob = await before.draftStore.putBlob(new Blob(["图"]))
  const { value: written } = await mountValue(createPersistedPromptInputHistory, { platform: before })
  await written.add(
    { prompt: [{ type: "image", id: "1", filename: "图.png", mime: "image/png", blob }], comments: [] },
    "normal"
  )

  // Watches only from here on, so that nothing done while writing the entry counts as a read.
  const reads = vi.spyOn(disk.blobs, "get")
  const { value: history } = await mountValue(createPersistedPromptInputHistory, { platform: after })
  await history.refresh()
  expect(reads).not.toHaveBeenCalled()
  const { prompt } = await history.open(history.entries("normal")[0]!)
  expect(await (await fetch(prompt.find(isImage)?.blob.url ?? "")).text()).toBe("图")
})

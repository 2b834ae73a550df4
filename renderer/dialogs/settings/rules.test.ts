/*
 * Tests the rules behind several settings pages without rendering them: the choice of shells,
 * sound previews, the updater's button, and conflicts and search among shortcuts. The shortcut
 * tests share one list, built once from the fixtures below, so a change to a fixture can affect
 * several of them.
 */
import { createRoot } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { createShellOptions } from "#renderer/dialogs/settings/general/shell.tsx"
import { createSoundPreviewController } from "#renderer/dialogs/settings/general/sounds.tsx"
import { updaterAction } from "#renderer/dialogs/settings/general/updates.tsx"
import { conflictsOf, filteredFor, listFor } from "#renderer/dialogs/settings/shortcuts/catalog.ts"

/**
 * Two shells share a name, which makes the name ambiguous, and one is not acceptable.
 */
const shells = [
  { path: "/bin/bash", name: "bash", acceptable: true },
  { path: "/usr/bin/bash", name: "bash", acceptable: true },
  { path: "/bin/fish", name: "fish", acceptable: false }
]

// The two bash entries are told apart by path, while fish goes by its name. Configuring /bin/fish
// replaces that name with the path, so there are still four values; "auto" matches no shell and is
// added as a fifth.
test.for([
  ["", ["", "/bin/bash", "/usr/bin/bash", "fish"]],
  ["/bin/fish", ["", "/bin/bash", "/usr/bin/bash", "/bin/fish"]],
  ["auto", ["", "/bin/bash", "/usr/bin/bash", "fish", "auto"]]
] as const)("with the shell %j configured, each shell is listed once", ([current, values]) => {
  const options = createShellOptions({ shells, current })
  expect(options.map(({ value }) => value)).toEqual(values)
  expect(new Set(options.map(({ id }) => id)).size).toBe(values.length)
})

// The player needs 50 ms to load and logs a sound once loaded. "crossed" is left after 90 ms and
// must never start loading, or it would be logged later. "late" starts within its 120 ms but is
// loaded after the pointer has left, so it is stopped at once.
test("a preview plays only the sound on which the pointer rests, and none that is loaded too late", async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const heard: string[] = []
  async function player(id: string) {
    await new Promise((loaded) => setTimeout(loaded, 50))
    heard.push(id)
    return () => void heard.push(`stop ${id}`)
  }
  // The root gives the controller an owner, whose disposal must stop the sound that is still
  // playing.
  const [preview, dispose] = createRoot((dispose) => [createSoundPreviewController(player), dispose] as const)
  for (const [id, restMs] of Object.entries({ crossed: 90, late: 120, chosen: 200 })) {
    preview.play(id)
    await vi.advanceTimersByTimeAsync(restMs)
  }
  expect(heard).toEqual(["late", "stop late", "chosen"])
  dispose()
  expect(heard.at(-1)).toBe("stop chosen")
})

test.for([
  [undefined, undefined],
  ["disabled", undefined],
  ["downloading", undefined],
  ["error", "check"],
  ["ready", "install"]
] as const)("while the updater is %s, its button runs %s", ([status, run]) => {
  expect(updaterAction(status && { status }, true).run).toBe(run)
})

/**
 * The options rename file.open, whose catalog title is "old", while its keys from the catalog stay
 * in force. A hidden command such as tab.close still occupies its keys.
 */
const commands = {
  catalog: [
    { id: "file.open", title: "old", keybind: "mod+p" },
    { id: "session.undo", title: "撤销", keybind: "mod+z" },
    { id: "session.new", title: "安排", keybind: "mod+t,shift+mod+n" }
  ],
  options: [
    { id: "file.open", title: "打开文件" },
    { id: "file.open", title: "", keybind: "mod+0", hidden: true },
    { id: "tab.close", title: "关闭标签页", keybind: "mod+w", hidden: true }
  ]
}
/**
 * "none" takes the keys from session.undo, so mod+z is free. A stored shortcut for an unknown
 * command still counts, with its id as the title.
 */
const list = [...listFor(commands, { "session.undo": "none", "terminal.gone": "f9" }, "命令面板").values()]

// The order of modifiers doesn't matter, and each alternative counts: mod+shift+n matches the
// second half of "mod+t,shift+mod+n".
test.for([
  ["mod+p", ["打开文件"]],
  ["mod+shift+n", ["安排"]],
  ["mod+shift+p", ["命令面板"]],
  ["f9", ["terminal.gone"]],
  ["mod+z", []],
  ["mod+w", ["关闭标签页"]]
] as const)("the shortcut %s conflicts with %j", ([keybind, titles]) => {
  expect(conflictsOf(keybind, "settings.open", list).map(({ title }) => title)).toEqual(titles)
})

// A blank search keeps everything. 打文 leaves out a character of 打开文件 and still finds it, and keys
// match regardless of case.
test("shortcuts are sorted by the language's rules, and found by title or by keys", () => {
  const find = (search: string) => filteredFor(search, list, (id) => (id === "file.open" ? "Ctrl+P" : ""), "zh-Hans")
  expect(find("  ").get("session")).toEqual(["session.new", "session.undo"])
  for (const search of ["打文", "ctrl+p"]) expect([...find(search)]).toEqual([["navigation", ["file.open"]]])
})

// All thirty match equally well, so their order must stay as given: session.2 before session.10,
// unlike in a sort by text.
test("a search for a key finds every shortcut with it, in display order", () => {
  const many = Array.from({ length: 30 }, (_, index) => ({ id: `session.${index}`, title: "", keybind: undefined }))
  const found = filteredFor("ctrl", many, () => "Ctrl+K", "zh-Hans").get("session")
  expect(found).toEqual(many.map(({ id }) => id))
})

/*
 * Checks renaming in place in a real browser, with two names that share one controller. Spies
 * stand for saving, for a click on the row behind and for a shortcut listener further out. The
 * first test follows a successful rename, the second the ways of leaving without saving.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createInlineEditorController } from "#renderer/layout/classic/sidebar/inline-editor.tsx"
import { mount } from "#renderer/test/platform.tsx"

/**
 * A locator searches anew at each use, so it finds whichever field is open at that time.
 */
const field = page.getByRole("textbox")

async function openRow() {
  const save = vi.fn()
  const press = vi.fn()
  const shortcut = vi.fn()
  const editor = createInlineEditorController()
  const { InlineEditor } = editor
  const { container } = await mount(() => (
    <div onClick={press}>
      <InlineEditor id="project:1" value={() => "论文"} onSave={save} stopPropagation />
      <InlineEditor id="project:2" value={() => "基金"} onSave={save} />
      <button>别处</button>
    </div>
  ))
  // Sits on an ancestor, so it hears a key only if the field lets the event bubble.
  container.addEventListener("keydown", shortcut)
  return { editor, save, press, shortcut }
}

test("a double click edits the name, hidden from the row and from shortcuts", async () => {
  const { save, press, shortcut } = await openRow()
  await page.getByText("论文").dblClick()
  await expect.element(field).toHaveFocus()
  // The field selects its text on opening, so typing replaces the old name.
  await userEvent.keyboard("学位论文")
  // An input method confirms a candidate with the same key.
  field.element().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }))
  expect(save).not.toHaveBeenCalled()
  // The leading space ends up behind the typed name, and the expected value without it shows that
  // saving trims.
  await userEvent.keyboard(" {Enter}")
  await expect.element(field).not.toBeInTheDocument()
  expect([save.mock.calls, press.mock.calls, shortcut.mock.calls]).toEqual([[["学位论文"]], [], []])
})

test("Escape, a blank name and a click elsewhere save nothing, and opening another name's field closes the first", async () => {
  const { editor, save } = await openRow()
  const steps = [
    () => userEvent.keyboard("x{Escape}"),
    () => userEvent.keyboard("{Backspace}{Enter}"),
    () => page.getByRole("button").click()
  ]
  // Each round must open the field again, which also proves that the previous way out left the
  // controller usable.
  for (const leave of steps) {
    await page.getByText("论文").dblClick()
    await expect.element(field).toHaveFocus()
    await leave()
    await expect.element(field).not.toBeInTheDocument()
  }
  await page.getByText("论文").dblClick()
  await expect.element(field).toHaveFocus()
  // Opens the second name without closing the first. The first field's blur handler closes only
  // its own id, so it must not shut the new one.
  editor.openEditor("project:2", "基金")
  await expect.element(field).toHaveValue("基金")
  await expect.element(field).toHaveFocus()
  expect([editor.editor.active, save.mock.calls]).toEqual(["project:2", []])
})

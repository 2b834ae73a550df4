/*
 * Compares the width of Chinese punctuation set as text with the width of the same text typed key
 * by key.
 */
import { expect, onTestFinished, test } from "vitest"
import { userEvent } from "vitest/browser"

test("punctuation is as wide while it is typed as when it is read", async () => {
  const field = document.body.appendChild(document.createElement("div"))
  onTestFinished(() => field.remove())
  field.contentEditable = "true"
  const width = () => {
    const range = document.createRange()
    range.selectNodeContents(field)
    return range.getBoundingClientRect().width
  }
  const text = "《民法典》怎么说？（见第二章）"
  field.textContent = text
  // Without this, the first width could be that of a fallback font, and the two widths would
  // differ for that reason alone.
  await document.fonts.load(getComputedStyle(field).font, text)
  const read = width()

  field.textContent = ""
  field.focus()
  await userEvent.keyboard(text)
  expect(field).toHaveTextContent(text)
  expect(width()).toBe(read)
})

// Whether the list of the project's files is open. In a narrow tab it lies over the text, and that opening is not remembered.

import { type Accessor, createComputed, createMemo, createSignal, on } from "solid-js"
import { readPreference, writePreference } from "#renderer/kit/panel/sidebar/preference.ts"

const CLOSED_KEY = "quorvel.latex.filesClosed"
/** sidebar.css knows it too. */
const NARROW_WIDTH = 520

export function createFileList(tabWidth: Accessor<number>) {
  const [isOpen, setOpen] = createSignal(readPreference(CLOSED_KEY) !== "1")
  const [isOpenOver, setOpenOver] = createSignal(false)
  // A hidden tab has no width.
  const liesOver = createMemo<boolean>((before) => (tabWidth() ? tabWidth() <= NARROW_WIDTH : before), false)
  createComputed(on(liesOver, () => setOpenOver(false)))

  function show(open: boolean) {
    if (liesOver()) return void setOpenOver(open)
    setOpen(open)
    writePreference(CLOSED_KEY, open ? "0" : "1")
  }

  return { liesOver, isOpen: () => (liesOver() ? isOpenOver() : isOpen()), show }
}

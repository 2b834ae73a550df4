// Whether the list of the project's files is open. In a narrow tab it lies over the text, and that opening is not remembered.

import { type Accessor, createComputed, createMemo, createSignal, on } from "solid-js"
import { readPreference, writePreference } from "#renderer/kit/panel/sidebar/preference.ts"

const CLOSED_KEY = "quorvel.latex.filesClosed"
/** sidebar.css knows it too. */
const NARROW_WIDTH = 520
/** The list beside source and PDF that stand side by side. */
const WIDTH_FOR_ALL = 1040

export function createFileList(tabWidth: Accessor<number>, isSplit: Accessor<boolean>) {
  const [isOpen, setOpen] = createSignal(readPreference(CLOSED_KEY) !== "1")
  const [isOpenOver, setOpenOver] = createSignal(false)
  // A hidden tab has no width.
  const width = createMemo<number>((before) => tabWidth() || before, Infinity)
  const liesOver = createMemo(() => width() <= NARROW_WIDTH)
  createComputed(on(liesOver, () => setOpenOver(false)))

  /** It leaves the room to source and PDF, unless the user opens it. What she has chosen for wide tabs stays. */
  const isCrowded = createMemo(() => isSplit() && width() < WIDTH_FOR_ALL)
  const [givesWay, setGivesWay] = createSignal(false)
  createComputed(() => setGivesWay(isCrowded()))

  function show(open: boolean) {
    if (liesOver()) return void setOpenOver(open)
    setOpen(open)
    setGivesWay(false)
    writePreference(CLOSED_KEY, open ? "0" : "1")
  }

  return { liesOver, isOpen: () => (liesOver() ? isOpenOver() : isOpen() && !givesWay()), show }
}

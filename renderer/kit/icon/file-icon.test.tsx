/*
 * Checks which type a path is given, and then renders a coloured and a `mono` icon side by side to
 * compare their computed styles before and after the path changes.
 */
import { createSignal } from "solid-js"
import { render } from "solid-js/web"
import { expect, onTestFinished, test } from "vitest"
import { FileIcon, fileType } from "#renderer/kit/icon/file-icon.tsx"

// The extension counts in upper case too, and a dot in a folder's name doesn't count. Every plain
// object inherits a property called "constructor", so that name must not be mistaken for a known
// type.
test.for([
  ["D:\\论文\\正文.终稿.TEX", "Tex"],
  ["archive.tar.gz", "Zip"],
  ["photo.jpeg", "Image"],
  ["开题报告.doc", "Word"],
  ["知网文献.caj", "Pdf"],
  ["constructor", "File"],
  ["chapter.tex/intro", "File"]
] as const)("%s is of the type %s", ([path, type]) => {
  expect(fileType(path)).toBe(type)
})

test("a file icon has the size and stroke of all icons, and a colour for its file type unless it is `mono`", () => {
  const [path, setPath] = createSignal("正文.tex")
  const icons = () => (
    <>
      <FileIcon node={{ path: path(), type: "file" }} />
      <FileIcon node={{ path: path(), type: "file" }} mono />
    </>
  )
  onTestFinished(render(icons, document.body))
  // Sets the colour variables to known values, which the browser reports in `rgb()` form: teal
  // becomes rgb(0, 128, 128).
  document.body.style.cssText = "--qv-kind-latex: teal; --qv-kind-word: blue; --v2-icon-icon-muted: grey"
  const colours = () =>
    [...document.querySelectorAll("[data-component=file-icon]")].map((icon) => getComputedStyle(icon).color)
  expect(colours()).toEqual(["rgb(0, 128, 128)", "rgb(128, 128, 128)"])
  setPath("正文.docx")
  expect(colours()).toEqual(["rgb(0, 0, 255)", "rgb(128, 128, 128)"])
  const { width, height, fill } = getComputedStyle(document.querySelector("[data-component=file-icon]")!)
  expect([width, height, fill]).toEqual(["16px", "16px", "none"])
})

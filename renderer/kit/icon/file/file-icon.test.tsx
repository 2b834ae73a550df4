/*
 * Checks the icon name and type chosen for a path, then the picture that a rendered icon shows,
 * and finally that the server has a drawing for each name collected in the last test.
 */
import { createSignal } from "solid-js"
import { render } from "solid-js/web"
import { expect, onTestFinished, test } from "vitest"
import { openInAppIcons } from "../app-icon.tsx"
import { chooseIconName } from "./choose.ts"
import { FileIcon } from "./file-icon.tsx"
import { fileType } from "./file-type-icon.tsx"

// Suffixes are tried from the longest to the shortest, so "types.d.ts" finds "d.ts" before "ts".
// "notes." ends in an empty suffix and gets the plain file icon. A directory is looked up by its
// whole name, so ".tex" has no effect there.
test.for([
  ["D:\\论文\\正文.终稿.TEX", "file", "tex"],
  ["知网文献.caj", "file", "pdf"],
  ["package.json", "file", "nodejs"],
  ["types.d.ts", "file", "typescript-def"],
  ["constructor", "file", "file"],
  ["notes.", "file", "file"],
  ["paper/Images/", "directory", "folder-images"],
  ["章节.tex", "directory", "folder"]
] as const)("%s as a %s is drawn as %s", ([path, type, icon]) => {
  expect(chooseIconName(path, type)).toBe(icon)
})

test.for([
  ["main.TEX", "Tex"],
  ["archive.tar.gz", "Zip"],
  ["photo.jpeg", "Image"],
  ["chapter.tex/intro", "File"]
] as const)("%s is of the type %s", ([path, type]) => {
  expect(fileType(path)).toBe(type)
})

test("an icon follows its path and the colour scheme", async () => {
  const [path, setPath] = createSignal("正文.tex")
  onTestFinished(render(() => <FileIcon node={{ path: path(), type: "file" }} />, document.body))
  const picture = () => getComputedStyle(document.querySelector("[data-component=file-icon]")!).backgroundImage
  // Only the first picture is polled for; later changes of path or scheme must show at once.
  await expect.poll(picture).toContain("/file-icons/tex.svg")
  setPath("config.toml")
  expect(picture()).toContain("/toml_light.svg")
  document.documentElement.dataset["colorScheme"] = "dark"
  expect(picture()).toContain("/toml.svg")
})

test("the icons that we name ourselves are in the set", async () => {
  const names = new Set([
    ...Object.values(openInAppIcons).flat(),
    ...["a.wps", "a.et", "a.dps", "a.ris", "a.dta", "a.m", "a.sty", "a"].map((path) => chooseIconName(path, "file")),
    ...["章节", "src"].map((path) => chooseIconName(path, "directory", true))
  ])
  // The content type is compared because a server may answer an unknown path with an HTML page and
  // a successful status.
  for (const name of names)
    expect((await fetch(`/file-icons/${name}.svg`)).headers.get("content-type"), name).toBe("image/svg+xml")
})

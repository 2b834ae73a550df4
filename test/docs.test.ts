import { existsSync, globSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, test } from "vitest"
import { routesFile, routesPage } from "#scripts/docs/routes.ts"

const root = join(import.meta.dirname, "..")
const read = (file: string) => readFileSync(file, "utf8")
const pages = globSync(["*.md", "docs/*.md"], { cwd: root }).map((name) => join(root, name))

test("the list of routes is up to date: `npm run docs:routes` writes it", () => {
  expect(words(read(routesFile))).toEqual(words(routesPage()))
})

test("every link and picture in the documents leads somewhere", () => {
  const broken = pages.flatMap((page) =>
    [...read(page).matchAll(/\]\((?!https?:)([^)#]*)(?:#([^)]+))?\)/g)].flatMap(([link, path, anchor]) => {
      const target = path ? join(dirname(page), path) : page
      return existsSync(target) && (!anchor || anchors(target).includes(anchor)) ? [] : [`${page}: ${link}`]
    })
  )
  expect(pages.length).toBeGreaterThan(5)
  expect(broken).toEqual([])
})

test("files and names of the code are called in the documents as they are in the code", () => {
  const code = globSync("{common,server,desktop,renderer,scripts,test}/**/*.{ts,tsx,mjs}", { cwd: root })
    .map((name) => read(join(root, name)))
    .join("\n")
  const unknown = pages.flatMap((page) =>
    read(page)
      .split("\n")
      .flatMap((line) => {
        const links = [...line.matchAll(/\[`([^`]+)`\]\((\.\.\/[^)#]+\.tsx?)\)/g)].map(([, label = "", path = ""]) => ({
          label,
          path,
          text: read(join(dirname(page), path))
        }))
        const wrongLabels = links.filter(({ label, path, text }) => !(/[./]/.test(label) ? path : text).includes(label))
        // A step that names files is about what is in them.
        const source = /^\d+\. \[/.test(line) && links.length > 0 ? links.map(({ text }) => text).join("\n") : code
        const names = [...line.matchAll(/`([a-z]+[A-Z]\w+)(?:\(\))?`/g)].map(([, name = ""]) => name)
        return [...wrongLabels.map(({ label }) => label), ...names.filter((name) => !source.includes(name))]
      })
  )
  expect(unknown).toEqual([])
})

/** Ignores whitespace and dashes, because the formatter pads the tables. */
const words = (text: string) => text.split(/[\s|-]+/)

const anchors = (page: string) =>
  [...read(page).matchAll(/^#+ (.+)$/gm)].map(([, title = ""]) =>
    title
      .toLowerCase()
      .replace(/[^\p{L}\p{N}\s_-]/gu, "")
      .replaceAll(" ", "-")
  )

import { existsSync, globSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, test } from "vitest"
import { routesFile, routesPage } from "#scripts/docs/routes.ts"

const root = join(import.meta.dirname, "..")
const read = (file: string) => readFileSync(file, "utf8")

test("the list of routes is up to date: `npm run docs:routes` writes it", () => {
  expect(words(read(routesFile))).toEqual(words(routesPage()))
})

test("every link and picture in the documents leads somewhere", () => {
  const pages = globSync(["*.md", "docs/*.md"], { cwd: root }).map((name) => join(root, name))
  const broken = pages.flatMap((page) =>
    [...read(page).matchAll(/\]\((?!https?:)([^)#]*)(?:#([^)]+))?\)/g)].flatMap(([link, path, anchor]) => {
      const target = path ? join(dirname(page), path) : page
      return existsSync(target) && (!anchor || anchors(target).includes(anchor)) ? [] : [`${page}: ${link}`]
    })
  )
  expect(pages.length).toBeGreaterThan(5)
  expect(broken).toEqual([])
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

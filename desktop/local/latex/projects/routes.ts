/*
 * Maps HTTP requests to calls on the project store and returns its rows as records with snake_case
 * keys. Bodies pass a schema and paging parameters pass pageIn before the store is called.
 * Deletion takes two steps: the plain DELETE moves a project to the trash, from where it can be
 * restored, and the permanent one accepts only a project that is already there.
 */
import * as z from "zod/mini"
import { LATEX_ENGINE_IDS } from "#common/latex/engine.ts"
import { isDocument } from "#common/latex/path.ts"
import { messageText } from "#common/native/message-text.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import { route } from "#desktop/local/http/route.ts"
import type { Latex } from "#desktop/local/latex/latex.ts"
import type { Page, Project } from "#desktop/local/latex/projects/projects.ts"
import { firstDocument } from "#desktop/local/latex/projects/template.ts"

export const PROJECT = "/latex/projects/{id}"
export const MAX_TITLE_LENGTH = 200

const MAIN_FILE = "main.tex"
const PAGE_SIZE = 200

/**
 * Trimming runs before the length checks, so a title of spaces is rejected as empty.
 */
const Title = z.string().check(z.trim(), z.minLength(1), z.maxLength(MAX_TITLE_LENGTH))
const Engine = z.enum(LATEX_ENGINE_IDS)
const Creation = z.object({ title: Title, engine: Engine })
const Update = z.partial(z.object({ title: Title, engine: Engine, main_file: z.string() }))

export const projectRoutes = ({ projects, files }: Latex) => [
  route("GET", "/latex/projects", ({ query }) => projects.list(pageIn(query, PAGE_SIZE)).map(projectRecord)),

  route("POST", "/latex/projects", async ({ json }) => {
    const { title, engine } = await json(Creation)
    // Created in the same transaction as the project, so a new project can't exist without its
    // main file.
    const main = { path: MAIN_FILE, content: Buffer.from(firstDocument(title, engine)) }
    return projectRecord(projects.create({ title, engine, mainFile: MAIN_FILE }, [main]))
  }),

  route("GET", PROJECT, ({ params }) => projectRecord(projects.get(params.id))),

  route("PATCH", PROJECT, async ({ params, json }) => {
    const update = await json(Update)
    // Throws for a missing or trashed project. This must come before the update, whose SQL doesn't
    // check for the trash.
    const project = projects.get(params.id)
    const main = update.main_file === undefined ? undefined : files.get(project.id, update.main_file)
    if (main && (main.kind === "directory" || !isDocument(main.path)))
      throw new HttpError("invalid", messageText("local.mainIsTex"))
    // Omitted fields keep their stored values: a body with just a title leaves the engine and main
    // file as they were.
    const { title = project.title, engine = project.engine } = update
    return projectRecord(projects.update(project.id, { title, engine, mainFile: main?.path ?? project.mainFile }))
  }),

  route("DELETE", PROJECT, ({ params }) => {
    projects.trash(params.id)
    return { id: params.id, deleted: true }
  }),

  route("GET", "/latex/trash", ({ query }) =>
    projects.listTrashed(pageIn(query, PAGE_SIZE)).map((project) => ({
      ...projectRecord(project),
      kind: "latex",
      deleted_at: project.deletedAt,
      purge_at: null,
      retention_days: null
    }))
  ),

  route("POST", `${PROJECT}/restore`, ({ params }) => projectRecord(projects.restore(params.id))),

  route("DELETE", `${PROJECT}/permanent`, ({ params }) => {
    projects.purge(params.id)
    return { id: params.id, purged: true }
  })
]

export const projectRecord = (project: Project) => ({
  id: project.id,
  title: project.title,
  engine: project.engine,
  main_file: project.mainFile,
  created_at: project.createdAt,
  updated_at: project.updatedAt,
  my_role: "owner"
})

/**
 * Missing parameters default to offset 0 and the given size. Values such as "abc", "1.5" or "-1"
 * are rejected; SQLite would read a negative limit as no limit. An empty value counts as 0, so
 * "limit=" gives an empty page.
 */
export function pageIn(query: URLSearchParams, size: number): Page {
  const page = { offset: Number(query.get("offset") ?? 0), limit: Number(query.get("limit") ?? size) }
  if (Object.values(page).every((count) => Number.isSafeInteger(count) && count >= 0)) return page
  throw new HttpError("invalid", "Invalid offset or limit")
}

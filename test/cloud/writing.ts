// The writing service of the scripted cloud: projects and documents in memory, with a trash.

import { randomUUID } from "node:crypto"
import { parse } from "node:path"
import * as z from "zod/mini"
import { MEBIBYTE } from "#desktop/local/http/body.ts"
import { HttpError } from "#desktop/local/http/error.ts"
import type { Cloud } from "#test/cloud/cloud.ts"

export type ScriptedWriting = ReturnType<typeof serveWriting>

export interface ScriptedProject {
  id: string
  name: string
  updated_at: string
  /**
   * Null while the project is not in the trash.
   */
  deleted_at: string | null
  /** Set if the project belongs to another account, which shares it. */
  role?: "viewer" | "editor"
}

export interface ScriptedDocument {
  id: string
  title: string
  doc_type: string
  project_id: string | null
  content_json: unknown
  updated_at: string
  /**
   * Deleting and restoring a document change this together with `metadata.deleted_at`.
   */
  is_archived: boolean
  metadata: { deleted_at: string | null }
}

/**
 * Keeps unknown keys, so a request can set fields that are not checked here.
 */
const Body = z.looseObject({})

/** Replaces the cloud's own writing routes, which have no documents. */
export function serveWriting(cloud: Cloud) {
  const projects = new Map<string, ScriptedProject>()
  const documents = new Map<string, ScriptedDocument>()
  /** The name of the project that each invitation token leads to. */
  const invitations = new Map<string, string>()
  const now = () => new Date().toISOString()

  // `more` is spread last and can replace the defaults, even the id. The map takes its key from
  // the finished row, so the two agree.
  function addProject(name: string, more: Partial<ScriptedProject> = {}) {
    const project: ScriptedProject = { id: randomUUID(), name, updated_at: now(), deleted_at: null, ...more }
    projects.set(project.id, project)
    return project
  }

  function addDocument(title: string, more: Partial<ScriptedDocument> = {}) {
    const document: ScriptedDocument = {
      id: randomUUID(),
      title,
      doc_type: "prose",
      project_id: null,
      content_json: { type: "doc", content: [] },
      updated_at: now(),
      is_archived: false,
      metadata: { deleted_at: null },
      ...more
    }
    documents.set(document.id, document)
    return document
  }

  // Includes archived documents; callers that want the live ones filter them out.
  const inProject = (id: string) => [...documents.values()].filter(({ project_id }) => project_id === id)
  // A document without a project, a project that is not in the map and a project without a `role`
  // all count as the user's own.
  const roleIn = (id: string | null) => (id && projects.get(id)?.role) || "owner"

  function listed(project: ScriptedProject) {
    const live = inProject(project.id).filter(({ is_archived }) => !is_archived)
    // The times are ISO strings in UTC, whose order as text is their order in time. A project
    // without live documents has no last element and reports null.
    const newest = live.map(({ updated_at }) => updated_at).sort()
    return { ...project, document_count: live.length, last_doc_updated_at: newest.at(-1) ?? null }
  }

  const listProjects = (isListed: (project: ScriptedProject) => boolean) => ({
    projects: [...projects.values()].filter(isListed).map(listed)
  })

  cloud.answer("GET", "/writing/projects", ({ query }) =>
    listProjects(({ role, deleted_at }) => !role && (deleted_at !== null) === (query.get("trash") === "true"))
  )
  cloud.answer("GET", "/writing/shared-projects", () => listProjects(({ role }) => role !== undefined))
  cloud.answer("POST", "/writing/projects", async ({ json }) => ({
    project: addProject(z.string().parse((await json(Body))["name"]))
  }))
  cloud.answer("GET", "/writing/projects/{id}", ({ params }) => ({ project: listed(findRow(projects, params.id)) }))
  // Changes the stored row in place. The new time comes last, so an `updated_at` in the body has
  // no effect.
  cloud.answer("PATCH", "/writing/projects/{id}", async ({ params, json }) =>
    Object.assign(findRow(projects, params.id), await json(Body), { updated_at: now() })
  )
  // Marks the project alone. Its documents keep their state, and the list of documents leaves them
  // out through `trashedIn`, so a restore brings them back unchanged.
  cloud.answer("DELETE", "/writing/projects/{id}", ({ params }) => {
    findRow(projects, params.id).deleted_at = now()
  })
  cloud.answer("POST", "/writing/projects/{id}/restore", ({ params }) => {
    findRow(projects, params.id).deleted_at = null
    return {}
  })
  cloud.answer("DELETE", "/writing/projects/{id}/permanent", ({ params }) => {
    // `inProject` returns a new array, so deleting from the map does not disturb the loop. It has
    // to find the documents while they still carry the project's id.
    for (const { id } of inProject(params.id)) documents.delete(id)
    projects.delete(params.id)
  })
  // The token stays valid: joining twice adds two projects of the same name with different ids.
  cloud.answer("POST", "/writing/projects/join/{token}", ({ params }) => {
    const name = invitations.get(params.token)
    if (!name) throw new HttpError("not_found", "The invitation is not valid")
    return { project: addProject(name, { role: "editor" }) }
  })

  cloud.answer("GET", "/writing/documents", ({ query }) => {
    const projectID = query.get("project_id")
    const withArchived = query.get("include_archived") === "true"
    // With a project ID, its documents are listed whatever the role or the trash. Without one, the
    // list has documents of own projects outside the trash and those that belong to no project.
    const isListed = ({ project_id, is_archived }: ScriptedDocument) =>
      (withArchived || !is_archived) &&
      (projectID ? project_id === projectID : roleIn(project_id) === "owner" && !trashedIn(project_id))
    return { documents: [...documents.values()].filter(isListed) }
  })
  // Declared after the route that uses it, which works because the handler runs on a request, when
  // `serveWriting` has already returned.
  const trashedIn = (id: string | null) => Boolean(id && projects.get(id)?.deleted_at)
  cloud.answer("POST", "/writing/documents", async ({ json }) => {
    // The title is taken out to be checked as a string; the other fields replace the defaults of
    // `addDocument`.
    const { title, ...more } = await json(Body)
    return { document: addDocument(z.string().parse(title), more) }
  })
  cloud.answer("POST", "/writing/documents/upload", async ({ form }) => {
    const { files, fields } = await form(200 * MEBIBYTE)
    // `parse` is that of `node:path`: `论文.docx` becomes the title `论文`. The content of the file is
    // not read, so the document starts empty.
    return { document: addDocument(parse(files[0]?.name ?? "").name, { project_id: fields.get("project_id") ?? null }) }
  })
  cloud.answer("GET", "/writing/documents/{id}", ({ params }) => {
    const document = findRow(documents, params.id)
    return { document, my_role: roleIn(document.project_id) }
  })
  // The merge is shallow: a `metadata` in the body replaces the whole stored object.
  cloud.answer("PATCH", "/writing/documents/{id}", async ({ params, json }) => ({
    document: Object.assign(findRow(documents, params.id), await json(Body), { updated_at: now() })
  }))
  cloud.answer("DELETE", "/writing/documents/{id}", ({ params }) => {
    Object.assign(findRow(documents, params.id), { is_archived: true, metadata: { deleted_at: now() } })
  })
  cloud.answer("POST", "/writing/documents/{id}/restore", ({ params }) => {
    Object.assign(findRow(documents, params.id), { is_archived: false, metadata: { deleted_at: null } })
    return {}
  })

  // No route fills `invitations`, so a test must set a token before it can join. Changes to the
  // returned maps show in the next answer.
  return { projects, documents, invitations, addProject, addDocument }
}

/**
 * Returns the stored row itself, not a copy; the routes rely on this when they assign to it.
 */
function findRow<Row>(rows: Map<string, Row>, id: string) {
  const row = rows.get(id)
  if (!row) throw new HttpError("not_found", "There is no such row")
  return row
}

// Converts commands of a page to requests to the writing service.

import type { WritingInput, WritingOperation } from "#common/bridge/writing.ts"
import { isSegment } from "#desktop/cloud/capability/parameters.ts"
import { WritingRefusal } from "#desktop/workbench/writing/refusal.ts"

export interface WritingRequest {
  method: "GET" | "POST" | "PATCH" | "DELETE"
  path: string
  payload?: unknown
  timeoutMs?: number
}

/** Commands that need several requests or none. */
type Composed = "capabilities" | "projects" | "adoptSessionProject"

const EVIDENCE_TIERS = ["session", "internal", "external", "kb"]

export const writingRoutes: {
  [Op in Exclude<WritingOperation, Composed>]: (given: WritingInput<Op>) => WritingRequest
} = {
  createProject: ({ name }) => post("/writing/projects", { name }),
  renameProject: (given) => patch(project(given), { name: given.name }),
  deleteProject: (given) => remove(project(given)),
  trashedProjects: () => get("/writing/projects?trash=true&limit=200"),
  restoreProject: (given) => post(project(given, "restore")),
  purgeProject: (given) => remove(project(given, "permanent")),

  collaborators: (given) => get(project(given, "collaborators")),
  setRole: (given) => patch(project(given, "collaborators", given.userID), { role: given.role }),
  removeCollaborator: (given) => remove(project(given, "collaborators", given.userID)),
  shares: (given) => get(project(given, "share")),
  share: (given) => post(project(given, "share"), { role: given.role }),
  revokeShare: (given) => remove(project(given, "share", given.token)),
  join: ({ token }) => post(writingPath("projects", "join", token)),

  documents: ({ projectID, includeArchived }) =>
    get(
      `/writing/documents?limit=1000${projectID ? `&project_id=${encodeURIComponent(projectID)}` : ""}` +
        (includeArchived === true ? "&include_archived=true" : "")
    ),
  document: (given) => ({ ...get(document(given)), timeoutMs: 15_000 }),
  createDocument: ({ title, projectID, docType = "prose", content }) =>
    post("/writing/documents", { title, project_id: projectID, doc_type: docType, content_json: content }),
  patch: (given) => patch(document(given), given.patch),
  deleteDocument: (given) => remove(document(given)),
  restoreDocument: (given) => post(document(given, "restore")),

  pending: (given) => get(document(given, "pending-batches")),
  review: (given) =>
    post(document(given, "pending-batches", "review"), {
      action: given.action,
      batch_id: given.batchID,
      block_ids: given.blockIDs
    }),
  versions: (given) => get(`${document(given, "versions")}?limit=100`),
  version: (given) => get(document(given, "versions", given.versionID)),
  restoreVersion: (given) => post(document(given, "versions", given.versionID, "restore")),
  createVersion: (given) => post(document(given, "versions"), { source: "manual", label: given.label }),
  identity: (given) => get(document(given, "collab-identity")),
  snapshots: (given) => get(document(given, "yjs-snapshots")),
  seen: (given) => post(document(given, "seen")),
  changes: (given) => get(document(given, "changes-since-seen")),

  profiles: () => get("/writing/me/style-profiles"),
  createProfile: ({ name, profile }) => post("/writing/me/style-profiles", { name, profile }),
  patchProfile: ({ profileID, name, profile }) =>
    patch(writingPath("me", "style-profiles", profileID), { name, profile }),

  evidence: (given) => {
    const tier = EVIDENCE_TIERS.find((known) => known === given.tier) ?? "session"
    return get(`${document(given, "evidence", "search")}?q=${encodeURIComponent(given.query)}&limit=30&tier=${tier}`)
  },
  adoptEvidence: (given) => post(document(given, "evidence", "adopt"), given.candidate),
  extractReferences: (given) => post(document(given, "imports", "extract-references"), { region_text: given.text }),
  adoptReferences: (given) => post(document(given, "imports", "adopt-references"), { references: given.references })
}

/** Builds a path, and encodes each part as one segment. Rejects "..", which would lead to another route. */
export const writingPath = (...parts: string[]) =>
  ["/writing", ...parts.map((part) => encodeURIComponent(requireSegment(part)))].join("/")

const project = ({ projectID }: { projectID: string }, ...more: string[]) => writingPath("projects", projectID, ...more)
const document = ({ documentID }: { documentID: string }, ...more: string[]) =>
  writingPath("documents", documentID, ...more)

const get = (path: string): WritingRequest => ({ method: "GET", path })
const post = (path: string, payload: unknown = {}): WritingRequest => ({ method: "POST", path, payload })
const patch = (path: string, payload: unknown): WritingRequest => ({ method: "PATCH", path, payload })
const remove = (path: string): WritingRequest => ({ method: "DELETE", path })

function requireSegment(value: unknown) {
  if (typeof value === "string" && isSegment(value)) return value
  throw new WritingRefusal("invalid")
}

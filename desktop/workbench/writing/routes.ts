// Converts commands of a page to requests to the writing service.

import type { WritingInput, WritingOperation } from "#common/bridge/writing.ts"
import { isSegment } from "#desktop/cloud/capability/parameters.ts"
import { WritingRefusal } from "#desktop/workbench/writing/refusal.ts"

/**
 * `path` is complete, with its query already encoded. The routes only build this object and send
 * nothing themselves.
 */
export interface WritingRequest {
  method: "GET" | "POST" | "PATCH" | "DELETE"
  path: string
  payload?: unknown
  timeoutMs?: number
}

/** Commands that need several requests or none. */
type Composed = "capabilities" | "projects" | "adoptSessionProject"

const EVIDENCE_TIERS = ["session", "internal", "external", "kb"]

/**
 * The mapped type demands a route for each operation outside `Composed`, so a new member of
 * `WritingOperation` fails to compile until it is added here or there.
 */
export const writingRoutes: {
  [Op in Exclude<WritingOperation, Composed>]: (input: WritingInput<Op>) => WritingRequest
} = {
  createProject: ({ name }) => post("/writing/projects", { name }),
  renameProject: (input) => patch(projectPath(input), { name: input.name }),
  deleteProject: (input) => remove(projectPath(input)),
  trashedProjects: () => get("/writing/projects?trash=true&limit=200"),
  restoreProject: (input) => post(projectPath(input, "restore")),
  purgeProject: (input) => remove(projectPath(input, "permanent")),

  collaborators: (input) => get(projectPath(input, "collaborators")),
  setRole: (input) => patch(projectPath(input, "collaborators", input.userID), { role: input.role }),
  removeCollaborator: (input) => remove(projectPath(input, "collaborators", input.userID)),
  shares: (input) => get(projectPath(input, "share")),
  share: (input) => post(projectPath(input, "share"), { role: input.role }),
  revokeShare: (input) => remove(projectPath(input, "share", input.token)),
  join: ({ token }) => post(writingPath("projects", "join", token)),

  // The project ID is a query value here, so it is encoded but not checked as a segment: "a b"
  // gives `&project_id=a%20b`. An empty or absent ID drops the filter, and only a strict `true`
  // adds the archived documents.
  documents: ({ projectID, includeArchived }) =>
    get(
      `/writing/documents?limit=1000${projectID ? `&project_id=${encodeURIComponent(projectID)}` : ""}` +
        (includeArchived === true ? "&include_archived=true" : "")
    ),
  // The only route with a time limit of its own, 15 seconds.
  document: (input) => ({ ...get(documentPath(input)), timeoutMs: 15_000 }),
  // The default "prose" replaces only an undefined `docType`.
  createDocument: ({ title, projectID, docType = "prose", content }) =>
    post("/writing/documents", { title, project_id: projectID, doc_type: docType, content_json: content }),
  // The patch is sent as it is, so its keys must already have the names that the service expects.
  // Other routes rename theirs, as `projectID` to `project_id`.
  patch: (input) => patch(documentPath(input), input.patch),
  deleteDocument: (input) => remove(documentPath(input)),
  restoreDocument: (input) => post(documentPath(input, "restore")),

  pending: (input) => get(documentPath(input, "pending-batches")),
  review: (input) =>
    post(documentPath(input, "pending-batches", "review"), {
      action: input.action,
      batch_id: input.batchID,
      block_ids: input.blockIDs
    }),
  // The query is appended after the path is built, because `writingPath` treats each argument as a
  // segment and would encode or refuse the "?".
  versions: (input) => get(`${documentPath(input, "versions")}?limit=100`),
  version: (input) => get(documentPath(input, "versions", input.versionID)),
  restoreVersion: (input) => post(documentPath(input, "versions", input.versionID, "restore")),
  createVersion: (input) => post(documentPath(input, "versions"), { source: "manual", label: input.label }),
  identity: (input) => get(documentPath(input, "collab-identity")),
  snapshots: (input) => get(documentPath(input, "yjs-snapshots")),
  seen: (input) => post(documentPath(input, "seen")),
  changes: (input) => get(documentPath(input, "changes-since-seen")),

  profiles: () => get("/writing/me/style-profiles"),
  createProfile: ({ name, profile }) => post("/writing/me/style-profiles", { name, profile }),
  patchProfile: ({ profileID, name, profile }) =>
    patch(writingPath("me", "style-profiles", profileID), { name, profile }),

  // An unknown tier falls back to "session" instead of being refused. As the value comes from the
  // fixed list, it can enter the query without encoding, while the free text of the search can't.
  evidence: (input) => {
    const tier = EVIDENCE_TIERS.find((known) => known === input.tier) ?? "session"
    return get(
      `${documentPath(input, "evidence", "search")}?q=${encodeURIComponent(input.query)}&limit=30&tier=${tier}`
    )
  },
  adoptEvidence: (input) => post(documentPath(input, "evidence", "adopt"), input.candidate),
  extractReferences: (input) => post(documentPath(input, "imports", "extract-references"), { region_text: input.text }),
  adoptReferences: (input) => post(documentPath(input, "imports", "adopt-references"), { references: input.references })
}

/** Builds a path, and encodes each part as one segment. Rejects "..", which would lead to another route. */
export const writingPath = (...parts: string[]) =>
  ["/writing", ...parts.map((part) => encodeURIComponent(requireSegment(part)))].join("/")

/**
 * Takes the whole input of a route and reads just the ID. With `projectID` "p1" and "share" it
 * gives `/writing/projects/p1/share`.
 */
const projectPath = ({ projectID }: { projectID: string }, ...more: string[]) =>
  writingPath("projects", projectID, ...more)
const documentPath = ({ documentID }: { documentID: string }, ...more: string[]) =>
  writingPath("documents", documentID, ...more)

const get = (path: string): WritingRequest => ({ method: "GET", path })
/**
 * Without a payload the body is an empty object, as for `restoreProject` and `seen`, and not
 * absent as in `get` and `remove`.
 */
const post = (path: string, payload: unknown = {}): WritingRequest => ({ method: "POST", path, payload })
const patch = (path: string, payload: unknown): WritingRequest => ({ method: "PATCH", path, payload })
const remove = (path: string): WritingRequest => ({ method: "DELETE", path })

/**
 * Checks the type at run time although callers declare strings. An absent ID would otherwise be
 * encoded as the text "undefined" and requested as if it were real. The refusal is thrown while
 * the path is built, so before there is a request to send.
 */
function requireSegment(value: unknown) {
  if (typeof value === "string" && isSegment(value)) return value
  throw new WritingRefusal("invalid")
}

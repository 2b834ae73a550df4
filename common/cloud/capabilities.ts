// All operations of the cloud that can be called by name. Plain data, so that pages can import it too.

export interface Capability {
  /** A metered operation costs coins. */
  effect: "read" | "write" | "metered"
  /**
   * This can't be derived from the effect: two grants entries read with POST, so that their
   * filters travel in the body. Check `effect`, not the method, to learn whether an operation
   * changes something.
   */
  method: Method
  /**
   * Names in braces are parameters. All other parameters are sent in the query of a GET request, otherwise in the body.
   */
  path: string
  /** A "?" marks optional parameters. */
  parameters: Readonly<Record<string, ParameterKind | `${ParameterKind}?`>>
  /**
   * Entries built with `file` have "file", the others "json".
   */
  response: "json" | "file"
}

/**
 * A kind is only a label here, and nothing in this table checks a value against it. Since the
 * entries are typed with this union, a misspelled kind fails to compile.
 */
export type ParameterKind =
  | "id"
  | "ids"
  | "uuid"
  | "name"
  | "path"
  | "text"
  | "prompt"
  | "count"
  | "offset"
  | "engine"
  | "verdict"
  | "imageSize"
  | "filters"

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE"
type ParameterKinds = Capability["parameters"]

/**
 * Without `as const` the values would widen to `string`, and the entries that spread this object
 * would no longer compile. The same holds for the constants below.
 */
const paging = { page: "count?", page_size: "count?" } as const
const slice = { offset: "offset?", limit: "count?" } as const

/**
 * Only `${...}` is filled in when this module loads. Plain braces stay in the text, so
 * `${latex}/files/{path}` becomes "/latex/projects/{project_id}/files/{path}".
 */
const latex = "/latex/projects/{project_id}"
/**
 * Goes with each path that begins with `latex`, because the key must equal the name in braces.
 * Projects are identified by a "uuid" here, but by an "id" in the writing and review routes.
 */
const inLatex = { project_id: "uuid" } as const
/**
 * `batch_id` isn't in the paths of accept and reject, so it is sent in the body.
 */
const proposals = { ...inLatex, batch_id: "id" } as const

const writing = "/writing/documents/{document_id}"
const inWriting = { document_id: "id" } as const

const review = "/orrinford/projects/{project_id}"
const inReview = { project_id: "id" } as const

/**
 * `satisfies` checks each entry but keeps the literal keys, from which `CapabilityName` is
 * derived. An annotation as a Record would widen the keys to `string`. Names, not routes, are
 * unique: "latex.project_rename" and "latex.set_main" send the same PATCH with different
 * parameters.
 */
export const capabilities = {
  "account.coin_history": read("/account/coins/history", { ...paging, source: "name?" }),

  "latex.projects": read("/latex/projects", slice),
  "latex.project": read(latex, inLatex),
  "latex.create": write("POST", "/latex/projects", { title: "name", engine: "engine" }),
  "latex.project_rename": write("PATCH", latex, { ...inLatex, title: "name" }),
  "latex.set_main": write("PATCH", latex, { ...inLatex, main_file: "path" }),
  "latex.files": read(`${latex}/files`, inLatex),
  "latex.read": read(`${latex}/files/{path}`, { ...inLatex, path: "path" }),
  "latex.create_file": write("POST", `${latex}/files`, { ...inLatex, path: "path", content: "text?" }),
  "latex.write": write("PUT", `${latex}/files/{path}`, {
    ...inLatex,
    path: "path",
    content: "text",
    expected_version: "count"
  }),
  "latex.rename_file": write("POST", `${latex}/rename`, {
    ...inLatex,
    old_path: "path",
    new_path: "path",
    expected_version: "count?"
  }),
  "latex.delete_file": write("DELETE", `${latex}/files/{path}`, { ...inLatex, path: "path" }),
  "latex.trash": read(`${latex}/trash`, { ...inLatex, ...slice }),
  "latex.restore_file": write("POST", `${latex}/trash/{file_id}/restore`, { ...inLatex, file_id: "id" }),
  "latex.image_import": write("POST", `${latex}/images`, { ...inLatex, image_id: "id" }),
  "latex.compile": write("POST", `${latex}/compile`, { ...inLatex, main_file: "path?" }),
  "latex.status": read(`${latex}/compile/status`, inLatex),
  "latex.log": read(`${latex}/compile/{job_id}/log`, { ...inLatex, job_id: "id" }),
  "latex.pending": read(`${latex}/pending-edits`, inLatex),
  "latex.accept": write("POST", `${latex}/pending-edits/accept`, proposals),
  "latex.reject": write("POST", `${latex}/pending-edits/reject`, proposals),
  /** The route lists the compile jobs. The returned file is the PDF of the latest successful one. */
  "latex.pdf": file(`${latex}/compile/status`, inLatex),
  "latex.download": file(`${latex}/download`, inLatex),

  "writing.projects": read("/writing/projects", { limit: "count?" }),
  "writing.project_create": write("POST", "/writing/projects", { name: "name" }),
  "writing.project_rename": write("PATCH", "/writing/projects/{project_id}", { project_id: "id", name: "name" }),
  "writing.documents": read("/writing/documents", { project_id: "id?", limit: "count?" }),
  "writing.document": read(writing, inWriting),
  "writing.document_create": write("POST", "/writing/documents", { project_id: "id", title: "name" }),
  "writing.review": write("POST", `${writing}/pending-edits/{action}`, {
    ...inWriting,
    action: "verdict",
    batch_id: "text?",
    block_ids: "ids?"
  }),
  "writing.tasks": read("/writing/conversations/{conversation_id}/tasks", { conversation_id: "id", limit: "count?" }),
  "writing.images": read("/writing/images", { limit: "count?" }),
  "writing.image_download": file("/writing/images/{image_id}/download", { image_id: "id" }),
  "writing.image_generate": metered("/writing/images/generate", { prompt: "prompt", size: "imageSize?" }),
  "writing.image_insert": write("POST", `${writing}/images`, {
    ...inWriting,
    image_id: "id",
    after_block_id: "id?",
    caption: "text?"
  }),

  "orrinford.coin_history": read("/orrinford/coins/history", { ...paging, source: "name?" }),
  "orrinford.projects": read("/orrinford/projects"),
  "orrinford.history": read(`${review}/history`, inReview),
  "orrinford.evaluate": metered(`${review}/evaluate`, { ...inReview, goal: "prompt?" }),
  "orrinford.review_task": read("/orrinford/tasks/{task_id}", { task_id: "id" }),
  "orrinford.references": read(`${review}/references`, inReview),
  "orrinford.language_results": read(`${review}/language`, inReview),
  "orrinford.literature_results": read(`${review}/literature`, inReview),
  "orrinford.reviewer_results": read(`${review}/reviewers`, inReview),
  "orrinford.journal_suggestions": read(`${review}/journals`, inReview),
  "orrinford.journal_comparison": read(`${review}/journals/comparison`, inReview),

  "scholar.profile": read("/scholar/profiles/{scholar_id}", { scholar_id: "id" }),
  "scholar.participant": read("/scholar/roundtable/participants/{scholar_id}", { scholar_id: "id" }),
  "scholar.roundtable_config": read("/scholar/roundtable/config"),
  "scholar.interject": write("POST", "/scholar/roundtable/runs/{run_id}/interject", {
    run_id: "id",
    text: "prompt",
    msg_id: "id"
  }),

  "grants.stats": { ...read("/grants/stats", { filters: "filters" }), method: "POST" },
  "grants.facets": { ...read("/grants/facets", { filters: "filters" }), method: "POST" }
} satisfies Record<string, Capability>

export type CapabilityName = keyof typeof capabilities

/**
 * `Object.hasOwn` ignores inherited members. With `in`, a name such as "toString" would pass as a
 * capability.
 */
export const isCapabilityName = (name: string): name is CapabilityName => Object.hasOwn(capabilities, name)

/**
 * "latex.create_file" gives "latex". This relies on a dot in each key: without one, `indexOf`
 * returns -1 and the slice would merely drop the last character.
 */
export const groupOf = (name: CapabilityName) => name.slice(0, name.indexOf("."))

/**
 * The default suits routes without parameters, such as "orrinford.projects".
 */
function read(path: string, parameters: ParameterKinds = {}): Capability {
  return { effect: "read", method: "GET", path, parameters, response: "json" }
}

/**
 * `response` must follow the spread, or the "json" from `read` would win.
 */
function file(path: string, parameters: ParameterKinds): Capability {
  return { ...read(path, parameters), response: "file" }
}

/**
 * The method is explicit, because writes range from POST to DELETE. In "latex.write", `project_id`
 * and `path` fill the address, while `content` and `expected_version` go into the body.
 */
function write(method: Method, path: string, parameters: ParameterKinds): Capability {
  return { effect: "write", method, path, parameters, response: "json" }
}

/**
 * The later `effect` replaces "write", so a test for "write" alone misses these operations,
 * although they are POST requests too.
 */
function metered(path: string, parameters: ParameterKinds): Capability {
  return { ...write("POST", path, parameters), effect: "metered" }
}

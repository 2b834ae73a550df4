/*
 * Checks with two tables how a tool call is turned into what the workbench needs. The first takes
 * only the name and input, and expects a module and whether the workbench shows it. The second
 * adds the output and expects the details of the result. Inputs are mostly built by `action` and
 * `edit`, which both name project P, so another id in the expected details must come from the
 * output.
 */
import { expect, test } from "vitest"
import type { JsonRecord } from "#common/json.ts"
import { toolResultDetail } from "#renderer/workbench/tool/announce/detail.ts"
import { revealsWorkspace, toolPanel } from "#renderer/workbench/tool/announce/routing.ts"

const action = (name: string) => ({ name, parameters: { project_id: "P" } })
/**
 * A step without arguments gets `arguments: undefined`, so the cases also cover operations that
 * carry no path.
 */
const edit = (...steps: [string, JsonRecord?][]) => ({
  project_id: "P",
  active_path: "main.tex",
  operations: steps.map(([operation, args]) => ({ operation, arguments: args }))
})

// Edits that only read or search stay hidden, but one `goto_latex_input` among them is enough to
// show the workbench. Malformed operations such as null must not throw.
test.each<[string, JsonRecord, string, boolean]>([
  ["latex_edit", edit(["read_latex_file"], ["find_latex_text"]), "latex", false],
  ["latex_edit", edit(["read_latex_file"], ["goto_latex_input"]), "latex", true],
  ["latex_edit", edit(["withdraw_latex_pending_edits"]), "latex", true],
  ["latex_edit", { operations: [null, {}] }, "latex", false],
  ["writing_agent", { document_id: " " }, "writing", false],
  ["writing_agent", { editor_type: "latex" }, "latex", true],
  ["review", { operation: "translate" }, "review", true],
  ["action", action("writing.document_create"), "writing", true],
  ["action", action("latex.status"), "latex", false],
  ["export", action("latex.compile"), "latex", false],
  ["ecosystem", { group: "grants" }, "knowledge", false],
  ["papers", {}, "question", false]
])("the module of %s with %j, and whether the workbench shows it", (name, input, module, reveals) => {
  expect([toolPanel(`quorvel_${name}`, input), revealsWorkspace(`quorvel_${name}`, input)]).toEqual([module, reveals])
})

test.each<[string, JsonRecord, unknown, JsonRecord]>([
  [
    "action",
    action("latex.compile"),
    { job_id: "j1", status: "queued" },
    { projectID: "P", jobID: "j1", submitted: true }
  ],
  ["action", action("latex.compile"), { job_id: "j1", status: "completed" }, { submitted: false }],
  [
    "action",
    action("latex.create"),
    { data: { id: "N" } },
    { projectID: "N", generated: true, workspaceIntent: "create" }
  ],
  [
    "action",
    action("latex.rename_file"),
    { id: "f", renamed: true, old_path: "a", path: "b" },
    { projectID: "P", renamedFile: { from: "a", to: "b" } }
  ],
  ["writing_agent", { document_id: "D" }, { status: "submitted" }, { documentID: "D", submitted: false }],
  [
    "review",
    { operation: "evaluate", project_id: "R" },
    { task_id: "t" },
    { projectID: "R", taskID: "t", submitted: true, reviewMonitor: true }
  ],
  [
    "latex_edit",
    edit(["insert_latex_text"]),
    { applied: true, job_id: "j1", pdf_page: 3 },
    { latexApplied: true, jobID: "j1", pdfPage: 3 }
  ],
  ["latex_edit", edit(["locate_latex_pdf"]), { pdf_page: 2.5 }, { pdfPage: undefined }],
  [
    "latex_edit",
    edit(["read_latex_file", { path: "a" }], ["goto_latex_input"]),
    {},
    { workspaceIntent: "navigate", path: "main.tex" }
  ],
  ["latex_edit", edit(["goto_latex_input"]), { ok: false }, { workspaceIntent: undefined }],
  [
    "latex_edit",
    edit(["create_latex_file", { path: "新.tex" }], ["create_bib_entry", { bib_path: "r.bib" }]),
    "no JSON",
    { workspaceIntent: "edit", path: "r.bib" }
  ],
  [
    "latex_import",
    {},
    { imported: true, project_id: "N", path: "论文.tex" },
    { workspaceIntent: "create", projectID: "N", path: "论文.tex" }
  ]
])("the details of the result of %s with %j answering %j", (name, input, output, expected) => {
  // Compares only the listed fields, so a result may carry more details than its row shows.
  expect(toolResultDetail(`quorvel_${name}`, input, output)).toMatchObject(expected)
})

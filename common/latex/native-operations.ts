// The operations with which the agent reads a LaTeX project and suggests edits. Plain data, so that pages can import it
// too.

export type NativeEffect = "read" | "proposal" | "withdrawal"

export const LATEX_NATIVE_OPERATIONS = {
  list_latex_files: "read",
  read_latex_file: "read",
  read_latex_range: "read",
  read_latex_selection: "read",
  find_latex_text: "read",
  view_latex_image: "read",
  list_latex_inputs: "read",
  goto_latex_input: "read",
  list_latex_edits: "read",
  read_latex_pending_edits: "read",
  read_latex_compile_errors: "read",
  lint_latex: "read",
  list_bib_keys: "read",
  read_bib_entries: "read",
  validate_latex_citations: "read",
  suggest_bib_key: "read",
  locate_latex_pdf: "read",

  replace_latex_range: "proposal",
  replace_latex_selection: "proposal",
  replace_latex_match: "proposal",
  replace_latex_matches: "proposal",
  insert_latex_text: "proposal",
  delete_latex_range: "proposal",
  create_latex_file: "proposal",
  create_bib_entry: "proposal",
  insert_latex_citation: "proposal",
  insert_latex_figure: "proposal",

  withdraw_latex_pending_edits: "withdrawal"
} as const satisfies Record<string, NativeEffect>

export type NativeOperationName = keyof typeof LATEX_NATIVE_OPERATIONS

export const isNativeOperation = (name: unknown): name is NativeOperationName =>
  typeof name === "string" && Object.hasOwn(LATEX_NATIVE_OPERATIONS, name)

/** Returns undefined if there is no operation with this name. */
export const nativeEffectOf = (name: unknown) => (isNativeOperation(name) ? LATEX_NATIVE_OPERATIONS[name] : undefined)

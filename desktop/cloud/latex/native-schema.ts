// The schemas of the arguments of each native operation, and the rules which operations can be combined. Pages import
// only types from here.

import * as z from "zod/mini"
import { LATEX_NATIVE_OPERATIONS, type NativeOperationName } from "#common/latex/native-operations.ts"

/** The maximum number of operations in one request. */
export const MAX_OPERATIONS = 20
/**
 * `find_latex_text` lowers a larger number to this one: 9 becomes 5. A negative number is still
 * refused, because the check of `offset` applies as well.
 */
const MAX_CONTEXT_LINES = 5
const MATCH_ID = /^(lm_[0-9a-f]{32}|latex-match-v1\.[\w-]+)$/

const intBetween = (least: number, most: number) => z.int().check(z.gte(least), z.lte(most))
const boundedList = <Item extends z.ZodMiniType>(item: Item, least: number, most: number) =>
  z.array(item).check(z.minLength(least), z.maxLength(most))

/**
 * `isProjectPath` only judges the path. One that passes is handed on as it was written, including
 * spaces at its ends and backslashes.
 */
const path = z.string().check(z.minLength(1), z.maxLength(500), z.refine(isProjectPath, "请使用项目内的相对路径"))
const positiveInt = z.int().check(z.gte(1))
const offset = z.int().check(z.gte(0))
const nonEmptyString = z.string().check(z.minLength(1))
/**
 * Empty text is allowed, so a replacement can remove a passage by putting nothing in its place.
 * The passage to be replaced uses `nonEmptyText`.
 */
const text = z.string().check(z.maxLength(200_000))
/**
 * `check` returns a new schema that has both limits, and `text` itself still accepts empty text.
 */
const nonEmptyText = text.check(z.minLength(1))
const flag = z.optional(z.boolean())
const match_id = z
  .string()
  .check(z.maxLength(4096), z.regex(MATCH_ID, "请使用搜索结果返回的完整 match_id 短引用，不要自行构造"))

const rationale = z.optional(z.string().check(z.maxLength(500)))
const reasonFields = { rationale, feedback_id: z.optional(z.guid()) }
const fileFields = { path, expected_version: positiveInt }
/**
 * A field can't be compared with its neighbour here, so `argumentFaults` checks later that the end
 * lies after the start.
 */
const range = { start: offset, end: offset }

/**
 * Strict objects refuse unknown names, so `file` in place of `path` is an error and isn't silently
 * ignored. `satisfies` makes a missing operation a type error, yet keeps the exact type of each
 * schema, which `NativeArguments` reads.
 */
export const NATIVE_ARGUMENTS = {
  list_latex_files: z.strictObject({}),
  read_latex_file: z.strictObject({
    path: z.optional(path),
    start: z.optional(offset),
    end: z.optional(offset),
    start_line: z.optional(positiveInt),
    end_line: z.optional(positiveInt),
    max_chars: z.optional(intBetween(1000, 60_000))
  }),
  read_latex_range: z.strictObject({ path, ...range }),
  read_latex_selection: z.strictObject({}),
  find_latex_text: z.strictObject({
    pattern: nonEmptyString,
    path: z.optional(path),
    regex: flag,
    ignore_case: flag,
    context_lines: z.optional(offset.check(z.overwrite((lines) => Math.min(lines, MAX_CONTEXT_LINES)))),
    context_mode: z.optional(z.enum(["line", "paragraph"])),
    file_types: z.optional(z.array(z.string())),
    glob: z.optional(z.string()),
    max_results: z.optional(intBetween(1, 100))
  }),
  view_latex_image: z.strictObject({ path }),
  list_latex_inputs: z.strictObject({}),
  goto_latex_input: z.strictObject({ label: nonEmptyString }),
  list_latex_edits: z.strictObject({ path: z.optional(path), limit: z.optional(intBetween(1, 50)) }),
  read_latex_pending_edits: z.strictObject({
    path: z.optional(path),
    include_resolved: flag,
    edit_ids: z.optional(boundedList(z.guid(), 0, 8))
  }),
  read_latex_compile_errors: z.strictObject({}),
  lint_latex: z.strictObject({ path: z.optional(path) }),
  list_bib_keys: z.strictObject({}),
  read_bib_entries: z.strictObject({ keys: z.array(nonEmptyString).check(z.minLength(1)) }),
  validate_latex_citations: z.strictObject({}),
  suggest_bib_key: z.strictObject({ author: z.string(), year: z.union([z.int(), z.string()]), title: z.string() }),
  locate_latex_pdf: z.strictObject({
    ...fileFields,
    job_id: z.guid(),
    text: z.optional(nonEmptyText),
    line: z.optional(positiveInt)
  }),

  replace_latex_range: z.strictObject({
    ...fileFields,
    ...range,
    old_text: nonEmptyText,
    new_text: text,
    ...reasonFields
  }),
  replace_latex_selection: z.strictObject({ new_text: text, ...reasonFields }),
  replace_latex_match: z.strictObject({ match_id, new_text: text, ...reasonFields }),
  replace_latex_matches: z.strictObject({
    edits: boundedList(z.strictObject({ match_id, new_text: text }), 1, 20),
    ...reasonFields
  }),
  insert_latex_text: z.strictObject({ ...fileFields, after_line: offset, text, ...reasonFields }),
  delete_latex_range: z.strictObject({ ...fileFields, ...range, old_text: nonEmptyText, ...reasonFields }),
  create_latex_file: z.strictObject({ path, content: text, ...reasonFields }),
  create_bib_entry: z.strictObject({
    entry_text: nonEmptyText,
    bib_path: z.optional(path),
    expected_version: positiveInt,
    ...reasonFields
  }),
  insert_latex_citation: z.strictObject({
    ...fileFields,
    after_line: offset,
    keys: boundedList(z.string().check(z.regex(/^[\w:.-]+$/)), 1, 20),
    rationale
  }),
  insert_latex_figure: z.strictObject({
    ...fileFields,
    after_line: offset,
    asset_path: path,
    caption: z.optional(text),
    label: z.optional(z.string().check(z.regex(/^[\w:.-]*$/))),
    width: z.optional(z.number().check(z.gte(0.1), z.lte(1))),
    rationale
  }),

  withdraw_latex_pending_edits: z.strictObject({
    batch_id: z.optional(z.string().check(z.startsWith("native-"))),
    edit_ids: z.optional(boundedList(z.guid(), 1, 64))
  })
} satisfies Record<NativeOperationName, z.ZodMiniObject>

export type NativeArguments<Name extends NativeOperationName> = z.output<(typeof NATIVE_ARGUMENTS)[Name]>

/**
 * The mapped type makes one pair for each name, and the index at the end turns the pairs into a
 * union. Testing `operation` therefore also narrows `arguments` to those of that operation.
 */
export type NativeOperation<Name extends NativeOperationName = NativeOperationName> = {
  [Each in Name]: { operation: Each; arguments: NativeArguments<Each> }
}[Name]

/**
 * The variants come from the table, so a new entry there is accepted here without another change.
 */
const variants = Object.entries(NATIVE_ARGUMENTS).map(([name, schema]) =>
  z.strictObject({ operation: z.literal(name), arguments: schema })
)
type Variant = (typeof variants)[number]

// Typed by hand, because `Object.entries` loses which arguments belong to which name.
const latexOperationSchema = z.discriminatedUnion(
  "operation",
  variants as [Variant, ...Variant[]]
) as z.ZodMiniType as z.ZodMiniType<NativeOperation>

/** The operations of one request must all have the same effect, so that one permission covers them. */
export const latexOperationsSchema = boundedList(latexOperationSchema, 1, MAX_OPERATIONS).check(
  z.superRefine((operations, context) => {
    // Each fault is reported at the operation that causes it. The path is, for example,
    // "0.arguments.end" if the fault names a member, and "0.arguments" if it concerns several
    // together.
    for (const [index, operation] of operations.entries())
      for (const { message, member } of [...combinationFaults(operation, operations), ...argumentFaults(operation)])
        context.addIssue({ code: "custom", message, path: [index, "arguments", ...(member ? [member] : [])] })
  })
)

interface Fault {
  message: string
  member?: string
}

/**
 * Reads can be combined with each other, and so can edits. A read next to an edit is reported at
 * the edit, so that the reads aren't marked as faulty. A withdrawal must be the only operation,
 * and next to a read it gets both messages.
 */
function* combinationFaults({ operation }: NativeOperation, all: readonly NativeOperation[]): Generator<Fault> {
  const effect = LATEX_NATIVE_OPERATIONS[operation]
  if (effect !== "read" && all.some((other) => LATEX_NATIVE_OPERATIONS[other.operation] === "read"))
    yield { message: "读取与提交建议必须分开调用" }
  if (effect === "withdrawal" && all.length > 1) yield { message: "撤回必须独立调用" }
}

function* argumentFaults({ operation, arguments: args }: NativeOperation): Generator<Fault> {
  // Operations without a `start` argument get an empty object, so the one comparison below serves
  // every operation that has a character range.
  const { start, end } = "start" in args ? args : {}
  // The test is for undefined, because 0 is a valid start. Equal positions are refused: 0 to 0
  // covers no text.
  if (start !== undefined && end !== undefined && end <= start)
    yield { message: "结束位置必须大于开始位置", member: "end" }

  if (operation === "read_latex_file") {
    const { start_line: first, end_line: last } = args
    // Each `??` yields a value if at least one of its two arguments is present. With `start` 0 and
    // `end_line` 3 both sides are defined, so the mixture is refused, although 0 is falsy.
    if ((first ?? last) !== undefined && (args.start ?? args.end) !== undefined)
      yield { message: "行号与字符区间不能混用" }
    // Lines count from 1, so a plain truth test is enough to see whether they are present. Equal
    // numbers are allowed and mean a single line.
    if (first && last && last < first) yield { message: "结束行号不能小于开始行号", member: "end_line" }
  }
  if (operation === "locate_latex_pdf" && !args.line && !args.text) yield { message: "定位需要唯一原文或行号" }
  // The two negations are equal when both arguments are present and when both are absent, so
  // exactly one must be given.
  if (operation === "withdraw_latex_pending_edits" && !args.batch_id === !args.edit_ids)
    yield { message: "batch_id 与 edit_ids 必须二选一" }
}

/**
 * Trimming and turning backslashes into slashes first means that " ..\\a.tex" is judged as
 * "../a.tex" and refused. A leading slash is refused, and so are a colon or a control character
 * within the path.
 */
function isProjectPath(raw: string) {
  const path = raw.trim().replaceAll("\\", "/")
  return path !== "" && !/^\/|[:\p{Cc}]/u.test(path) && !path.split("/").includes("..")
}

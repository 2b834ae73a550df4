import type { ThemeRegistration } from "shiki/core"

export const CODE_THEME = "Kestrune"

const scopesByColor = {
  "--v2-text-text-faint": ["comment", "punctuation.definition.comment", "string.quoted.docstring", "meta.diff.header"],
  "--qv-code-command": [
    "keyword",
    "storage",
    "constant.language",
    "variable.language",
    "entity.name.tag",
    "markup.heading",
    "meta.diff.range",
    "support.type.property-name",
    "text.tex support.function",
    "text.tex punctuation.definition.function",
    "keyword.operator.logical.python"
  ],
  "--qv-code-name": [
    "entity.name",
    "entity.other",
    "support.function",
    "support.class",
    "support.type",
    "meta.function-call.generic",
    "text.tex variable.parameter",
    "constant.other.reference",
    "markup.underline.link"
  ],
  "--qv-code-math": [
    "constant.numeric",
    "constant.character",
    "string.regexp",
    "string.other.math",
    "meta.math",
    "support.class.math"
  ],
  "--qv-kind-sheet": ["string", "markup.inline.raw"],
  "--v2-text-text-muted": ["keyword.operator"],
  "--text-diff-add-base": ["markup.inserted"],
  "--text-diff-delete-base": ["markup.deleted"]
}

/** Theme of answers, files and diffs. Its colors are CSS variables, so highlighted code follows the app's theme. */
export const codeTheme = {
  name: CODE_THEME,
  type: "light",
  colors: { "editor.foreground": "var(--v2-text-text-base)", "editor.background": "var(--v2-background-bg-base)" },
  tokenColors: [
    ...Object.entries(scopesByColor).map(([token, scope]) => ({ scope, settings: { foreground: `var(${token})` } })),
    { scope: ["markup.bold", "markup.heading"], settings: { fontStyle: "bold" } }
  ]
} satisfies ThemeRegistration

/** May be used by the diff view: the build replaces its two theme catalogs, which are never read, with this file. */
export const themes = {}

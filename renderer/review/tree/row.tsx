/*
 * Draws one row of a file tree or list from what the caller passes, and keeps no state itself.
 * `FileTreeNodeV2` sorts its props into content, state marks and the rest: content becomes guide
 * lines, icons, name and note, marks become data attributes, and the rest lands on the root
 * element. A row with a kind of change also gets a badge, whose word comes from `KIND_CHANGES`.
 */
import { Index, type JSX, Show, splitProps } from "solid-js"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { flag } from "#renderer/kit/part.ts"
import type { ChangeKind } from "../panel/kinds.ts"

/**
 * These words are also parts of translation keys: `del` gives `ui.fileTree.deleted` and
 * `ui.fileTree.deleted.short`.
 */
const KIND_CHANGES = { add: "added", del: "deleted", mix: "modified" } as const

interface FileTreeNodeProps extends JSX.HTMLAttributes<HTMLDivElement> {
  path: string
  name: string
  level?: number
  /** Stands after the name, and is cut off first. */
  note?: string
  kind?: ChangeKind | undefined
  selected: boolean
  /** The keyboard stands on it. */
  highlighted: boolean
  ignored?: boolean
}

/** A row of a tree or of a list of files. The children are its icons. */
export function FileTreeNodeV2(props: FileTreeNodeProps) {
  // Splitting keeps the props reactive, which destructuring would not. `rest` is spread last, so a
  // caller's `title` replaces the path.
  const [own, marks, rest] = splitProps(
    props,
    ["path", "name", "level", "note", "kind", "children"],
    ["selected", "highlighted", "ignored"]
  )
  return (
    <div
      data-component="file-row"
      data-path={own.path}
      data-selected={flag(marks.selected)}
      data-highlighted={flag(marks.highlighted)}
      data-ignored={flag(marks.ignored)}
      title={own.path}
      {...rest}
    >
      <GuideLines level={own.level ?? 0} />
      {own.children}
      <span data-slot="file-row-name">{own.name}</span>
      <span data-slot="file-row-note">{own.note}</span>
      <Show when={own.kind}>{(kind) => <ChangeBadge change={KIND_CHANGES[kind()]} />}</Show>
    </div>
  )
}

/** They also indent the row. */
const GuideLines = (props: { level: number }) => (
  <Index each={Array.from({ length: props.level })}>{() => <span data-slot="file-row-guide" />}</Index>
)

function ChangeBadge(props: { change: (typeof KIND_CHANGES)[ChangeKind] }) {
  const { t } = useI18n()
  return (
    <span
      data-slot="file-row-change"
      data-change={props.change}
      role="img"
      aria-label={t(`ui.fileTree.${props.change}`)}
      title={t(`ui.fileTree.${props.change}`)}
    >
      {t(`ui.fileTree.${props.change}.short`)}
    </span>
  )
}

/*
 * Picks the icon of a session document: by document type for the `writing` and `word` modules,
 * otherwise by module name.
 */
import { Show } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { type IconName, icons } from "#renderer/kit/icon/icons.ts"
import { lambrekDocumentType, type SessionDocument } from "#renderer/session/documents/document.ts"

const MODULE_ICONS = new Map<string, IconName>([
  ["documents", "review"],
  ["writing", "pencil"],
  ["review", "glasses"],
  ["knowledge", "library"]
])

/** Each icon has a colour token with the same name. */
const TYPE_ICONS = { prose: "word", spreadsheet: "sheet", deck: "deck" } as const

export const SessionDocumentIcon = (props: { item: SessionDocument }) => (
  <Show when={["writing", "word"].includes(props.item.module)} fallback={<ModuleIcon module={props.item.module} />}>
    <LambrekDocumentIcon type={props.item.docType} />
  </Show>
)

/**
 * Accepts any string: `prose` gives the `word` icon in the colour `--qv-kind-word`, while a
 * missing or unknown type gives a plain file icon without a colour.
 */
export function LambrekDocumentIcon(props: { type: string | undefined }) {
  return (
    <Show when={lambrekDocumentType(props.type)} fallback={<Icon name="file-text" />}>
      {(type) => (
        <Icon name={TYPE_ICONS[type()]} data-type={type()} style={{ color: `var(--qv-kind-${TYPE_ICONS[type()]})` }} />
      )}
    </Show>
  )
}

/** Modules that aren't in `MODULE_ICONS` use the icon with their own name, if there is one. */
function ModuleIcon(props: { module: string }) {
  // `review` becomes `glasses` through the map. A name that is neither in the map nor an icon
  // gives `undefined`, and nothing is rendered.
  const name = () => MODULE_ICONS.get(props.module) ?? (isIconName(props.module) ? props.module : undefined)
  const color = () => (props.module === "latex" ? "var(--qv-kind-latex)" : undefined)
  return <Show when={name()}>{(name) => <Icon name={name()} style={{ color: color() }} />}</Show>
}

/**
 * `hasOwn` ignores inherited properties, so a module called "constructor" doesn't pass as an icon.
 */
const isIconName = (name: string): name is IconName => Object.hasOwn(icons, name)

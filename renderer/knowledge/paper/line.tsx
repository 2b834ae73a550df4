import { Show } from "solid-js"
import { metaLine } from "#renderer/knowledge/paper/citation.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** Who wrote it, when, and where it appeared. */
export function WorkLine(props: { work: Parameters<typeof metaLine>[0] }) {
  const { locale } = useLanguage()
  return <Show when={metaLine(props.work, locale() !== "en")}>{(line) => <p data-slot="work-line">{line()}</p>}</Show>
}

import { Show } from "solid-js"
import { LibraryFailure } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { LoaderV2 } from "#renderer/kit/display/loader.tsx"
import type { AddPapers } from "#renderer/knowledge/upload/add.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export function AddPapersButton(props: { papers: AddPapers; collection: string; quiet?: boolean }) {
  const { t } = useLanguage()
  const state = () => props.papers.state
  const isAdding = () => state().busy && state().total > 0
  return (
    <Button
      size={props.quiet ? "compact" : "small"}
      variant={props.quiet ? "ghost" : "contrast"}
      icon={isAdding() ? undefined : "plus"}
      disabled={state().busy}
      onClick={() => props.papers.addTo(props.collection)}
    >
      <Show when={isAdding()} fallback={t("quorvel.knowledge.add")}>
        <LoaderV2 width={14} height={14} />
        {t("quorvel.knowledge.adding", { done: state().done, total: state().total })}
      </Show>
    </Button>
  )
}

/** Names the files that were not added. */
export function AddPapersFailure(props: { papers: AddPapers }) {
  const { t, intl } = useLanguage()
  return (
    <Show when={props.papers.state.refused.length > 0}>
      <LibraryFailure>
        {t("quorvel.knowledge.notAdded", {
          names: new Intl.ListFormat(intl()).format(props.papers.state.refused)
        })}
      </LibraryFailure>
    </Show>
  )
}

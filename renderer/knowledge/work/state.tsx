import { Show } from "solid-js"
import type { KnowledgeDocument } from "#common/cloud/knowledge.ts"
import { LoaderV2 } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/** What keeps a document, or a part of it, from being found. */
export function DocumentState(props: { document: Pick<KnowledgeDocument, "state" | "message"> }) {
  const { t } = useLanguage()
  const isWaiting = () => props.document.state === "waiting"
  return (
    <Show when={props.document.message || (isWaiting() && t("quorvel.knowledge.waiting"))}>
      {(text) => (
        <p data-slot="document-state" data-state={props.document.state}>
          <Show when={isWaiting()} fallback={<Icon name="circle-alert" size="small" />}>
            <LoaderV2 width={14} height={14} />
          </Show>
          {text()}
        </p>
      )}
    </Show>
  )
}

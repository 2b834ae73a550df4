import { Show } from "solid-js"
import type { KnowledgeDocument } from "#common/cloud/knowledge.ts"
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
          <Icon name={isWaiting() ? "queued" : "circle-alert"} size="small" />
          {text()}
        </p>
      )}
    </Show>
  )
}

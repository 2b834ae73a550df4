import { type ParentProps, Show } from "solid-js"
import { LibraryEmpty } from "#renderer/documents/library.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useBodies } from "#renderer/workbench/bodies.ts"

/** Shows web products only with a cloud, and otherwise a message that they need one. */
export function CloudOnly(props: ParentProps) {
  const [{ hasCloud }, { t }] = [useBodies(), useLanguage()]
  return (
    <Show when={hasCloud()} fallback={<LibraryEmpty icon="cloud">{t("quorvel.cloud.panel")}</LibraryEmpty>}>
      {props.children}
    </Show>
  )
}

import { createEffect, Match, on, Switch } from "solid-js"
import { FileTree, type FileTreeProps } from "#renderer/content/tree/tree.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { Failure, Loading, Note } from "#renderer/session/panel/notices.tsx"
import { useFile } from "#renderer/state/file/file.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/** The tree of the project's files, or a message if there is none. */
export function DirectoryTree(props: Omit<FileTreeProps, "allowed">) {
  const { tree } = useFile()
  const sdk = useSDK()
  const { t } = useLanguage()
  createEffect(on(sdk, () => void tree.list("")))
  return (
    <Switch fallback={<Loading />}>
      <Match when={tree.children("").length > 0}>
        <FileTree {...props} />
      </Match>
      <Match when={tree.state("")?.error}>
        <Failure onRetry={() => void tree.refresh("")}>{t("session.files.listFailed")}</Failure>
      </Match>
      <Match when={tree.state("")?.loaded}>
        <Note>{t("session.files.empty")}</Note>
      </Match>
    </Switch>
  )
}

/*
 * Shows the settings withheld for a folder, grouped by kind with those that run programs first,
 * and lets the user agree or put the decision off. The held settings flow from the `trust` prop
 * through one memo into the nested lists, so the dialog follows changes while it is open.
 * Agreement goes out through `answer`, which also tells whether running work calls for the warning
 * card.
 */
import { createEffect, createMemo, createResource, For, Show } from "solid-js"
import type { FolderTrust } from "#common/records/trust.ts"
import { runsProgram } from "#common/safety/trust-program.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import {
  DialogBody,
  DialogFooter,
  DialogFrame,
  DialogHeader,
  DialogTitleGroup
} from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getFilename, relativeTo } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { onFirstClick } from "#renderer/session/dock/dock-frame.tsx"
import type { createTrustAnswer } from "#renderer/session/trust/answer.ts"
import "./folder-trust-dialog.css"

/** Explains what each withheld setting would do, and shows its text and file. */
export function FolderTrustDialog(props: { trust: FolderTrust; answer: ReturnType<typeof createTrustAnswer> }) {
  const dialog = useDialog()
  const { t } = useLanguage()
  const settingsByKind = createMemo(() => {
    // Puts kinds that run programs first: model, git, share, plugin becomes git, plugin, model,
    // share. The sort is stable, so the order within each half is kept, and `toSorted` copies, so
    // the list in the props isn't changed.
    const programsFirst = props.trust.held.toSorted((a, b) => Number(runsProgram(b)) - Number(runsProgram(a)))
    // Map.groupBy keeps the order in which kinds first appear, so the sorting above also orders
    // the sections.
    return [...Map.groupBy(programsFirst, ({ kind }) => kind)]
  })
  // The source is wrapped in an array because createResource doesn't fetch for a source of false.
  // `[false]` is truthy, so the question is also asked when no work is known, and again when
  // `isWorking()` changes.
  const [hasRunningWork] = createResource(
    () => [props.answer.isWorking()],
    () => props.answer.hasRunningWork()
  )
  // Closes if another window has answered.
  createEffect(() => props.trust.held.length === 0 && dialog.close())

  const toFolderPath = (path: string) => relativeTo(props.trust.directory, path)

  function trust() {
    // Closes without waiting for the answer, so its outcome can't be shown in this dialog.
    dialog.close()
    void props.answer.trustFolder()
  }

  return (
    <DialogFrame size="large" fit containerClass="qv-folder-trust-dialog">
      <DialogHeader>
        <DialogTitleGroup
          title={t("trust.dialog.title", { folder: getFilename(props.trust.directory) })}
          description={t("trust.dialog.description")}
        />
      </DialogHeader>
      <DialogBody>
        <Show when={hasRunningWork()}>
          <Card variant="warning" role="status">
            <CardTitle>
              <Icon name="warning" />
              {t("trust.dialog.stopsWork")}
            </CardTitle>
          </Card>
        </Show>
        <For each={settingsByKind()}>
          {([kind, settings]) => (
            <section>
              <h3>{t(`trust.kind.${kind}`)}</h3>
              <ul>
                <For each={settings}>
                  {({ detail, source }) => (
                    <li>
                      <code>{toFolderPath(detail)}</code>
                      {detail !== source && <small>{toFolderPath(source)}</small>}
                    </li>
                  )}
                </For>
              </ul>
            </section>
          )}
        </For>
      </DialogBody>
      <DialogFooter>
        <Button size="small" variant="outline" onClick={() => dialog.close()}>
          {t("trust.dialog.later")}
        </Button>
        <Button size="small" variant="contrast" onClick={onFirstClick(trust)}>
          {t("trust.dialog.agree")}
        </Button>
      </DialogFooter>
    </DialogFrame>
  )
}

/*
 * Draws two independent notices: one that stands in for a missing project and offers to open one,
 * and one that introduces a new user to providers. Both take their actions and state from the
 * classic layout's controller and keep none themselves.
 */
import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useClassicLayout } from "#renderer/layout/classic/classic-layout-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useProviders } from "#renderer/state/model/providers.ts"

export function EmptyProjects() {
  const [{ projects }, { t }] = [useClassicLayout(), useLanguage()]
  return (
    <div data-slot="empty">
      <Icon name="folder" size="large" />
      <strong>{t("sidebar.empty.title")}</strong>
      <p>{t("sidebar.empty.description")}</p>
      <Button size="small" icon="folder-add-left" onClick={projects.chooseProject}>
        {t("command.project.open")}
      </Button>
    </div>
  )
}

/** For who has no provider of her own yet. */
export function GettingStarted() {
  const [{ gettingStarted }, providers, { t }] = [useClassicLayout(), useProviders(), useLanguage()]
  // All three must hold: not dismissed, at least one provider known, and no paid one. The size
  // check keeps the notice away while the provider list is empty, when an empty paid list would
  // prove nothing.
  const isNew = () => !gettingStarted.dismissed() && providers.all().size > 0 && providers.paid().length === 0
  return (
    <Show when={isNew()}>
      <aside data-slot="getting-started">
        <strong>{t("sidebar.gettingStarted.title")}</strong>
        <p>{t("sidebar.gettingStarted.line1")}</p>
        <p>{t("sidebar.gettingStarted.line2")}</p>
        <Button variant="ghost" size="compact" onClick={gettingStarted.dismiss}>
          {t("common.dismiss")}
        </Button>
      </aside>
    </Show>
  )
}

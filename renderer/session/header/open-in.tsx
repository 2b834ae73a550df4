import { useParams } from "@solidjs/router"
import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { AppIcon } from "#renderer/kit/icon/app-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { SplitButtonV2, SplitButtonV2Action, SplitButtonV2MenuTrigger } from "#renderer/kit/menu/split-button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useOpenInApp } from "#renderer/session/header/open-in-app.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { taskAgent } from "#renderer/timeline/tool/card/subagent.ts"

/** Opens the project's folder in another program, or copies its path if that isn't possible. */
export function OpenInAppV2() {
  const sdk = useSDK()
  const sync = useSync()
  const params = useParams<{ id?: string }>()
  const { t } = useLanguage()
  const apps = useOpenInApp(() => sdk().directory)
  const label = () => t("session.header.open.ariaLabel", { app: apps.current().label })
  const tint = () => taskAgent(sync().data.message[params.id ?? ""]?.at(-1)?.agent, sync().data.agent).color

  function choose(id: string) {
    apps.selectApp(id)
    void apps.openDir(id)
  }

  return (
    <Show
      when={apps.canOpen()}
      fallback={
        <Button variant="ghost-muted" size="compact" icon="copy" onClick={apps.copyPath}>
          {t("session.header.open.copyPath")}
        </Button>
      }
    >
      <SplitButtonV2>
        <SplitButtonV2Action
          aria-label={label()}
          title={label()}
          disabled={apps.opening()}
          onClick={() => apps.openDir(apps.current().id)}
        >
          <Show when={apps.opening()} fallback={<AppIcon id={apps.current().icon} />}>
            <Spinner style={{ width: "14px", color: tint() }} />
          </Show>
        </SplitButtonV2Action>
        <MenuV2 placement="bottom-end" open={apps.menu()} onOpenChange={apps.setMenu}>
          <MenuV2.Trigger
            as={SplitButtonV2MenuTrigger}
            aria-label={t("session.header.open.menu")}
            disabled={apps.opening()}
          >
            <Icon name="chevron-down" size="small" />
          </MenuV2.Trigger>
          <MenuV2.Portal>
            <MenuV2.Content>
              <MenuV2.RadioGroup value={apps.current().id} disabled={apps.opening()}>
                <MenuV2.GroupLabel>{t("session.header.openIn")}</MenuV2.GroupLabel>
                <For each={apps.options()}>
                  {(option) => (
                    <MenuV2.RadioItem value={option.id} closeOnSelect onSelect={() => choose(option.id)}>
                      <AppIcon id={option.icon} />
                      {option.label}
                    </MenuV2.RadioItem>
                  )}
                </For>
              </MenuV2.RadioGroup>
              <MenuV2.Separator />
              <MenuV2.Item onSelect={apps.copyPath}>
                <Icon name="copy" />
                {t("session.header.open.copyPath")}
              </MenuV2.Item>
            </MenuV2.Content>
          </MenuV2.Portal>
        </MenuV2>
      </SplitButtonV2>
    </Show>
  )
}

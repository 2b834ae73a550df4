/*
 * Draws the "open in" control of the title bar on top of `useOpenInApp`, which holds the state and
 * does the work. If the folder can be opened from here, a split button appears: its main part uses
 * the current program, and its menu picks another one or copies the path. Otherwise a single copy
 * button remains. While a folder is opening, both parts of the split button are disabled, and a
 * spinner replaces the program's icon.
 */
import { useParams } from "@solidjs/router"
import { For, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Spinner } from "#renderer/kit/display/spinner.tsx"
import { AppIcon } from "#renderer/kit/icon/app-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { SplitButton, SplitButtonAction, SplitButtonMenuTrigger } from "#renderer/kit/menu/split-button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useOpenInApp } from "#renderer/session/header/open-in-app.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"
import { taskAgent } from "#renderer/timeline/tool/card/subagent.ts"

/** Opens the project's folder in another program, or copies its path if that isn't possible. */
export function OpenInApp() {
  const sdk = useSDK()
  const sync = useSync()
  const params = useParams<{ id?: string }>()
  const { t } = useLanguage()
  // Passes an accessor, not the current string, so the hook sees the new folder when the SDK
  // changes its directory.
  const apps = useOpenInApp(() => sdk().directory)
  const label = () => t("session.header.open.ariaLabel", { app: apps.current().label })
  // Uses the color of the agent of the session's last message. A route without an id looks up the
  // empty key, and the optional chain then yields undefined instead of failing on a missing list.
  const spinnerColor = () => taskAgent(sync().data.message[params.id ?? ""]?.at(-1)?.agent, sync().data.agent).color

  // Stores the choice first, so it remains the default even if opening then fails.
  function choose(id: string) {
    apps.selectApp(id)
    // Passes the id itself instead of reading `current()`. The promise can be dropped because
    // `openDir` reports a rejected opening itself.
    void apps.openDir(id)
  }

  // The menu marks `current()`, not the stored choice, so it shows the program that a click would
  // really use. On the copy button, `preventDefault` on mouse down keeps the focus where it was,
  // for example in the message box.
  return (
    <Show
      when={apps.canOpen()}
      fallback={
        <Button
          variant="ghost-muted"
          size="compact"
          icon="copy"
          onMouseDown={(event) => event.preventDefault()}
          onClick={apps.copyPath}
        >
          {t("session.header.open.copyPath")}
        </Button>
      }
    >
      <SplitButton>
        <SplitButtonAction
          aria-label={label()}
          title={label()}
          disabled={apps.opening()}
          onClick={() => apps.openDir(apps.current().id)}
        >
          <Show when={apps.opening()} fallback={<AppIcon id={apps.current().icon} />}>
            <Spinner style={{ width: "14px", color: spinnerColor() }} />
          </Show>
        </SplitButtonAction>
        <Menu placement="bottom-end" open={apps.menu()} onOpenChange={apps.setMenu}>
          <Menu.Trigger
            as={SplitButtonMenuTrigger}
            aria-label={t("session.header.open.menu")}
            disabled={apps.opening()}
          >
            <Icon name="chevron-down" size="small" />
          </Menu.Trigger>
          <Menu.Portal>
            <Menu.Content>
              <Menu.RadioGroup value={apps.current().id} disabled={apps.opening()}>
                <Menu.GroupLabel>{t("session.header.openIn")}</Menu.GroupLabel>
                <For each={apps.options()}>
                  {(option) => (
                    <Menu.RadioItem value={option.id} closeOnSelect onSelect={() => choose(option.id)}>
                      <AppIcon id={option.icon} />
                      {option.label}
                    </Menu.RadioItem>
                  )}
                </For>
              </Menu.RadioGroup>
              <Menu.Separator />
              <Menu.Item onSelect={apps.copyPath}>
                <Icon name="copy" />
                {t("session.header.open.copyPath")}
              </Menu.Item>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
      </SplitButton>
    </Show>
  )
}

// Settings that the main process stores.

import { createSignal, onMount, Show } from "solid-js"
import { Section, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"

export function DisplaySection() {
  const platform = usePlatform()
  const { t } = useLanguage()
  const pinchZoom = {
    read: async () => platform.getPinchZoomEnabled?.(),
    write: async (on: boolean) => platform.setPinchZoomEnabled?.(on)
  }
  const wayland = {
    read: async () => (await platform.getDisplayBackend?.()) === "wayland",
    write: async (on: boolean) => platform.setDisplayBackend?.(on ? "wayland" : null)
  }
  return (
    <Section title={t("settings.general.section.display")}>
      <DesktopSwitch row="pinchZoom" {...pinchZoom} />
      <Show when={platform.os === "linux"}>
        <DesktopSwitch row="wayland" {...wayland} />
      </Show>
    </Section>
  )
}

interface DesktopSwitchProps {
  row: "pinchZoom" | "wayland"
  read: () => Promise<boolean | undefined>
  write: (on: boolean) => Promise<void>
}

/** Switches at once, and back if the setting can't be stored. */
function DesktopSwitch(props: DesktopSwitchProps) {
  const { t } = useLanguage()
  const [isOn, setOn] = createSignal<boolean>()
  onMount(async () => {
    const stored = await props.read().catch(logFailure(`read the setting ${props.row}`))
    setOn((chosen) => chosen ?? stored ?? false)
  })

  async function change(on: boolean) {
    setOn(on)
    try {
      await props.write(on)
    } catch (error) {
      console.error(`Could not store the setting ${props.row}`, error)
      setOn(!on)
      showToast({ variant: "error", title: t("settings.saveFailed") })
    }
  }

  return (
    <SwitchRow
      title={t(`settings.general.row.${props.row}.title`)}
      description={t(`settings.general.row.${props.row}.description`)}
      checked={isOn() ?? false}
      onChange={change}
    />
  )
}

// The notifications and sounds for a finished answer, a permission request and an error.

import { For, onCleanup } from "solid-js"
import { Section, SelectRow, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { playSoundById, SOUND_OPTIONS } from "#renderer/state/sound/sound.ts"

/**
 * Each pair names a getter and a setter in both the notifications and the sounds settings, so a
 * new channel needs its members there and its own texts.
 */
const CHANNELS = [
  { name: "agent", set: "setAgent" },
  { name: "permissions", set: "setPermissions" },
  { name: "errors", set: "setErrors" }
] as const

const NONE = { id: "none", label: "sound.option.none" } as const
/**
 * The spread keeps NONE itself as the first element, which the `===` tests in the controller
 * depend on.
 */
const OPTIONS = [NONE, ...SOUND_OPTIONS]
type SoundOption = (typeof OPTIONS)[number]

export function NotificationsSection() {
  const { notifications } = useSettings()
  const { t } = useLanguage()
  return (
    <Section title={t("settings.general.section.notifications")}>
      <For each={CHANNELS}>
        {({ name, set }) => (
          <SwitchRow
            title={t(`settings.general.notifications.${name}.title`)}
            description={t(`settings.general.notifications.${name}.description`)}
            checked={notifications[name]()}
            onChange={notifications[set]}
          />
        )}
      </For>
    </Section>
  )
}

export function SoundsSection() {
  const channels = createSoundSettingsController()
  const { t } = useLanguage()
  return (
    <Section title={t("settings.general.section.sounds")}>
      <For each={channels}>
        {(channel) => (
          <SelectRow
            data-action={`settings-sounds-${channel.name}`}
            title={t(`settings.general.sounds.${channel.name}.title`)}
            description={t(`settings.general.sounds.${channel.name}.description`)}
            options={OPTIONS}
            current={channel.current()}
            value={({ id }) => id}
            label={({ label }) => t(label)}
            onHighlight={channel.highlight}
            onSelect={channel.select}
          />
        )}
      </For>
    </Section>
  )
}

function createSoundSettingsController() {
  const { sounds } = useSettings()
  const preview = createSoundPreviewController(playSoundById)
  const highlight = (option: SoundOption) => preview.play(option === NONE ? undefined : option.id)

  return CHANNELS.map(({ name, set }) => ({
    name,
    highlight,
    // Needs both the enabled flag and an equal ID: with the flag off, the row shows NONE although
    // a sound may still be stored.
    current: () => OPTIONS.find(({ id }) => sounds[`${name}Enabled`]() && id === sounds[name]()) ?? NONE,
    /** Choosing "none" keeps the stored sound. */
    select(option: SoundOption) {
      sounds[`${set}Enabled`](option !== NONE)
      // The ID of NONE is never written as a sound; the flag above carries that choice.
      if (option !== NONE) sounds[set](option.id)
      highlight(option)
    }
  }))
}

type Stop = () => void

/** Delays the preview, so that a pointer that only crosses an option loads and plays nothing. */
const PREVIEW_DELAY_MS = 100

/** Plays one sound at a time, until the reactive owner is disposed. */
export function createSoundPreviewController(playSound: (id: string) => Promise<Stop | undefined>) {
  const requests = createFreshness()
  let timer: number | undefined
  let stopSound: Stop | undefined

  // Two guards are needed: clearing the timer cancels a preview that is still waiting, and
  // invalidating covers one whose sound is already loading, which the timer can no longer stop.
  function stop() {
    requests.invalidate()
    clearTimeout(timer)
    stopSound?.()
    stopSound = undefined
  }

  // Stops first, so a call without an ID is a plain stop. With play("a") at 0 ms and play("b") at
  // 60 ms, the first timer is cleared and only b is requested, at about 160 ms.
  function play(id: string | undefined) {
    stop()
    if (!id) return
    // Taken after stop(), which would otherwise invalidate it at once.
    const isWanted = requests.capture()
    timer = setTimeout(async () => {
      const stopNewSound = await playSound(id)
      // A newer request or a stop may have come while the sound was loading. Its own stop function
      // is then called right away, and `stopSound` is left to the newer request.
      if (isWanted()) stopSound = stopNewSound
      else stopNewSound?.()
    }, PREVIEW_DELAY_MS)
  }

  onCleanup(stop)
  return { play, stop }
}

// How the user hears of a finished answer, a request for permission and a failure.

import { For } from "solid-js"
import { createSoundPreviewController } from "#renderer/dialogs/settings/general/sound/preview.ts"
import { Section, SelectRow, SwitchRow } from "#renderer/dialogs/settings/settings-page.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { playSoundById, SOUND_OPTIONS } from "#renderer/state/sound/sound.ts"

/**
 * `name` reads a setting and `set` writes it. The sounds also add "Enabled" to both, so "agent"
 * leads to agentEnabled and setAgentEnabled.
 */
const CHANNELS = [
  { name: "agent", set: "setAgent" },
  { name: "permissions", set: "setPermissions" },
  { name: "errors", set: "setErrors" }
] as const

/**
 * Compared by identity below, so the options have to hold this very object and not a copy.
 */
const NONE = { id: "none", label: "sound.option.none" } as const
const OPTIONS = [NONE, ...SOUND_OPTIONS]
type SoundOption = (typeof OPTIONS)[number]

export function NotificationsSection() {
  const [{ notifications }, { t }] = [useSettings(), useLanguage()]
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
  const [channels, { t }] = [createSoundSettingsController(), useLanguage()]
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
  // One preview serves all the rows, so highlighting a sound in one row stops what another was
  // playing. It registers its cleanup with the current owner, so this has to run while the
  // component is set up.
  const preview = createSoundPreviewController(playSoundById)
  // Highlighting "none" passes undefined, which stops the running preview and starts nothing.
  const highlight = (option: SoundOption) => preview.play(option === NONE ? undefined : option.id)

  return CHANNELS.map(({ name, set }) => ({
    name,
    highlight,
    // A channel that is switched off matches no option and falls back to NONE, as does a stored ID
    // that isn't among the options.
    current: () => OPTIONS.find(({ id }) => sounds[`${name}Enabled`]() && id === sounds[name]()) ?? NONE,
    /** "None" keeps the stored sound. */
    select(option: SoundOption) {
      sounds[`${set}Enabled`](option !== NONE)
      if (option !== NONE) sounds[set](option.id)
      // A selection is previewed as well, which restarts the wait and the sound even if the option
      // was already highlighted.
      highlight(option)
    }
  }))
}

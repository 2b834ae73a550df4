import type { TextKey } from "#renderer/kit/language/texts.ts"

type SoundLabel = Extract<TextKey, `sound.option.${string}`>

const FAMILIES = { alert: 10, "bip-bop": 10, staplebops: 7, nope: 12, yup: 6 }

export const SOUND_OPTIONS = Object.entries(FAMILIES).flatMap(([family, count]) =>
  Array.from({ length: count }, (_, index) => {
    const id = `${family}-${String(index + 1).padStart(2, "0")}`
    return { id, label: `sound.option.${id.replaceAll("-", "")}` as SoundLabel }
  })
)

/** Resolves to a function that stops the sound, or to undefined if there is no clip with this id. */
export const playSoundById = async (id: string | undefined) => playSound(await soundSrc(id))

export async function soundSrc(id: string | undefined) {
  if (!id) return undefined
  try {
    const { default: clips } = await import("#renderer/state/sound/clips.ts")
    return clips[`./clips/${id}.aac`]
  } catch (error) {
    console.warn("[sound] the clips could not be loaded", error)
    return undefined
  }
}

/** Doesn't stop other sounds. */
function playSound(address: string | undefined) {
  if (!address) return undefined
  const audio = new Audio(address)
  // Browsers refuse to play until the user has interacted with the page.
  audio.play().catch((error: unknown) => console.debug("[sound] not played", error))
  return () => {
    audio.pause()
    audio.currentTime = 0
  }
}

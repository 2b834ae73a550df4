import { onCleanup } from "solid-js"
import { createFreshness } from "#renderer/kit/freshness.ts"

type Stop = () => void

/** A pointer that only crosses an option loads and plays nothing. */
const REST_MS = 100

/** Plays one sound at a time, for as long as the reactive owner lives. */
export function createSoundPreviewController(player: (id: string) => Promise<Stop | undefined>) {
  const requests = createFreshness()
  let timer: number | undefined
  let stopSound: Stop | undefined

  function stop() {
    requests.invalidate()
    clearTimeout(timer)
    stopSound?.()
    stopSound = undefined
  }

  function play(id: string | undefined) {
    stop()
    if (!id) return
    const isWanted = requests.hold()
    timer = setTimeout(async () => {
      const started = await player(id)
      if (isWanted()) stopSound = started
      else started?.()
    }, REST_MS)
  }

  onCleanup(stop)
  return { play, stop }
}

import { onCleanup } from "solid-js"

type Stop = () => void

/** A pointer that only crosses an option loads and plays nothing. */
const REST_MS = 100

/** Plays one sound at a time, for as long as the reactive owner lives. */
export function createSoundPreviewController(player: (id: string) => Promise<Stop | undefined>) {
  let request = 0
  let timer: number | undefined
  let stopSound: Stop | undefined

  function stop() {
    request++
    clearTimeout(timer)
    stopSound?.()
    stopSound = undefined
  }

  function play(id: string | undefined) {
    stop()
    if (!id) return
    const own = request
    timer = setTimeout(async () => {
      const started = await player(id)
      if (own === request) stopSound = started
      else started?.()
    }, REST_MS)
  }

  onCleanup(stop)
  return { play, stop }
}

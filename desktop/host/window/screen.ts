import { EventEmitter } from "node:events"
import { browser } from "#desktop/host/browser/browser.ts"
import { logFailure } from "#desktop/host/failure.ts"

type Display = Pick<Electron.Display, "id" | "bounds" | "workArea" | "size" | "workAreaSize" | "scaleFactor">

const assumedBounds = { x: 0, y: 0, width: 1920, height: 1080 }
let displays: [primary: Display, ...others: Display[]] = [createDisplay(0, assumedBounds, assumedBounds, 1)]

/** The displays at the time when the app became ready. */
export const screen = Object.assign(new EventEmitter(), {
  getAllDisplays: () => [...displays],
  getPrimaryDisplay: () => displays[0],
  getDisplayMatching: (area: Electron.Rectangle) =>
    displays.reduce((best, one) => (overlapArea(one.bounds, area) > overlapArea(best.bounds, area) ? one : best))
})

export async function readDisplays(): Promise<void> {
  const answer = await browser.root.send("Emulation.getScreenInfos").catch(logFailure("read the displays"))
  const [primary, ...others] = (answer?.screenInfos ?? [])
    .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((info, id) => {
      const bounds = { x: info.left, y: info.top, width: info.width, height: info.height }
      const workArea = { x: info.availLeft, y: info.availTop, width: info.availWidth, height: info.availHeight }
      return createDisplay(id, bounds, workArea, info.devicePixelRatio)
    })
  if (primary) displays = [primary, ...others]
}

export function centeredPosition(area: Electron.Rectangle, size: Electron.Size): Electron.Point {
  const half = (room: number) => Math.max(0, Math.round(room / 2))
  return { x: area.x + half(area.width - size.width), y: area.y + half(area.height - size.height) }
}

function createDisplay(
  id: number,
  bounds: Electron.Rectangle,
  workArea: Electron.Rectangle,
  scaleFactor: number
): Display {
  const sizeOf = ({ width, height }: Electron.Size) => ({ width, height })
  return { id, bounds, workArea, size: sizeOf(bounds), workAreaSize: sizeOf(workArea), scaleFactor }
}

function overlapArea(one: Electron.Rectangle, other: Electron.Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  return Math.max(width, 0) * Math.max(height, 0)
}

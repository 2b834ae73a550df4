export type OperatingSystem = "macos" | "windows" | "linux"

export function detectOS(userAgent = navigator.userAgent): OperatingSystem | undefined {
  if (userAgent.includes("Mac")) return "macos"
  if (userAgent.includes("Windows")) return "windows"
  return userAgent.includes("Linux") ? "linux" : undefined
}

export const isMac = () => detectOS() === "macos"

// Compares versions such as "1.2.3", and test builds such as "1.2.3-test.4.5".

const VERSION_PATTERN = /^(\d+)\.(\d+)\.(\d+)(?:-test\.(\d+)\.(\d+))?$/

/** `production` selects releases or test builds. Without it, both are valid. */
export function validDesktopVersion(value: unknown, production?: boolean): value is string {
  const version = parse(value)
  return version !== undefined && (production === undefined || version.isProduction === production)
}

/** Returns -1, 0 or 1. A release is newer than all of its test builds. */
export function compareDesktopVersions(left: unknown, right: unknown) {
  const other = orderOf(right)
  const differences = orderOf(left).map((number, index) => number - other[index]!)
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0)
}

function orderOf(value: unknown) {
  const version = parse(value)
  if (!version) throw new Error("Invalid Quorvel version")
  const [major, minor, patch, ...test] = version.numbers
  return [major!, minor!, patch!, Number(version.isProduction), ...test]
}

function parse(value: unknown) {
  const found = typeof value === "string" ? VERSION_PATTERN.exec(value) : null
  const numbers = found?.slice(1).map((digits = "0") => Number(digits))
  return found && numbers?.every(Number.isSafeInteger) ? { numbers, isProduction: !found[0].includes("-") } : undefined
}

// Generates random scripts that must give the same result in the agent's interpreter as in JavaScript.

import { randomFrom } from "#test/random.ts"

type Kind = "number" | "text" | "truth" | "list" | "record"

interface Variable {
  readonly name: string
  readonly kind: Kind
  readonly isConstant?: boolean
}

const marks: Readonly<Record<string, Kind>> = { N: "number", S: "text", B: "truth", L: "list", R: "record" }
const kinds = Object.values(marks)

/** The same seed gives the same script. The script returns everything that it has logged, and then its variables. */
export function generatedScript(seed: number) {
  const random = randomFrom(seed)
  const below = (count: number) => Math.floor(random() * count)
  const pick = <Item>(items: readonly Item[]): Item => items[below(items.length)]!
  let names = 0
  let depth = 0
  let variables: readonly Variable[] = []

  /** Replaces each mark of a pattern by a random expression. Marks after the parameter "x" can use it. */
  const fill = (pattern: string) => {
    const outer = variables
    const x = `v${names++}`
    const filled = pattern.replace(/\b[NSBLRx]\b/g, (mark) => {
      if (mark !== "x") return expression(marks[mark]!)
      variables = [...outer, { name: x, kind: "number", isConstant: true }]
      return x
    })
    variables = outer
    return filled
  }

  const expression = (kind: Kind): string => {
    const known = variables.filter((variable) => variable.kind === kind)
    if (known.length > 0 && below(3) === 0) return pick(known).name
    const isLeaf = depth > 4 || below(3) === 0
    depth++
    const text = fill(pick(isLeaf ? literals[kind] : patterns[kind]))
    depth--
    return text
  }

  const block = (): string => {
    const outer = variables
    depth++
    const lines = Array.from({ length: 1 + below(3) }, statement)
    depth--
    variables = outer
    return `{\n${lines.join("\n")}\n}`
  }

  const statement = (): string => {
    const choice = below(depth > 3 ? 4 : 10)
    const changeable = variables.filter(({ isConstant }) => !isConstant)
    const name = `v${names++}`
    if (choice < 2 || changeable.length === 0) {
      const kind = pick(kinds)
      const line = `let ${name} = ${expression(kind)}`
      variables = [...variables, { name, kind }]
      return line
    }
    if (choice < 4) {
      const { name, kind } = pick(changeable)
      return fill(pick(changes[kind])).replace(/\bit\b/g, name)
    }
    if (choice === 4) return `if (${expression("truth")}) ${block()} else ${block()}`
    if (choice === 5) return `for (let ${name} = 0; ${name} < ${1 + below(4)}; ${name}++) ${block()}`
    if (choice === 6) return `for (const ${name} of ${expression("list")}.slice(0, 3)) ${block()}`
    if (choice === 7) {
      const failing = `try {\n${block()}\nif (${expression("truth")}) throw ${expression("text")}\n}`
      return `${failing} catch (${name}) { log(${name} instanceof Error ? ${name}.name : ${name}) } finally ${block()}`
    }
    if (choice === 8) {
      return `switch (${expression("number")} & 3) { case 0: ${block()}\ncase 1: ${block()}\nbreak; default: ${block()} }`
    }
    return `log(${expression(pick(kinds))})`
  }

  const lines = Array.from({ length: 8 }, statement)
  return `const logged = []
const log = (value) => { logged.push(JSON.stringify(value)) }
${lines.join("\n")}
return [logged, ${variables.map(({ name }) => name).join(", ")}]`
}

const listed = (...lines: readonly string[]) => lines.flatMap((line) => line.split("; "))

const literals: Readonly<Record<Kind, readonly string[]>> = {
  number: listed("0; 1; -2.5; 7; 1e21; NaN; -0; 0.1; 4294967297"),
  text: listed('""; "a"; "论文 二"; "3"; "a-b,c"; "𝒳y"; `x${1}`'),
  truth: ["true", "false"],
  list: listed("[]; [3, 1, 2]; [10, 9, -1, 2]"),
  record: listed('({ a: 1, b: "二" }); ({ b: "", a: 0, 2: 1, 1: 2 })')
}

const patterns: Readonly<Record<Kind, readonly string[]>> = {
  number: listed(
    "((N) + (N)); ((N) - (N)); ((N) * (N)); ((N) / (N)); ((N) % (N)); ((N) ** (N)); -(N); ~(N); +(S); +(B); (B ? N : N)",
    "((N) & (N)); ((N) | (N)); ((N) ^ (N)); ((N) << (N)); ((N) >> (N)); ((N) >>> (N)); [N].map((x) => N)[0]",
    "Math.max(N, N); Math.min(...L); Math.round(N); Math.trunc(N); Math.sign(N); Math.hypot(N, N); Number(S)",
    "(S).length; (S).indexOf(S); (S).charCodeAt(N); (S).localeCompare(S); parseInt(S, 16); parseFloat(S); (R).a",
    "(L).length; ((L)[N] ?? N); (L).reduce((sum, x) => sum + (N), 0); (L).findIndex((x) => B); new Set(L).size"
  ),
  text: listed(
    "((S) + (S)); ((S) + (N)); ((N) + (S)); `${N}|${S}|${L}`; (B ? S : S); (R).b; typeof (N); String(N); String(L)",
    "(S).slice(N, N); ((S).at(N) + S); (S).substring(N, N); (S).toUpperCase(); (S).trim(); (S).repeat((N) & 3)",
    '(S).split(S).join(S); (S).padStart((N) & 7, S); (S).replace(/[a-c]/g, S); (S).replaceAll("a", () => S)',
    "(L).join(S); (L).map((x) => S).join(); Object.keys(R).join(); (N).toString(2 + ((N) & 15)); (N).toFixed((N) & 7)",
    "JSON.stringify(R); JSON.stringify([L, S, N], null, (N) & 3); encodeURIComponent(S)"
  ),
  truth: listed(
    "((N) < (N)); ((N) <= (N)); ((N) > (N)); ((N) >= (N)); ((N) === (N)); ((N) !== (N)); ((N) == (S)); ((S) < (N))",
    "((S) < (S)); ((S) >= (S)); ((S) === (S)); ((S) != (S)); ((L) == (S)); ((B) && (B)); ((B) || (B)); !(B); !(S); !(N)",
    "(L).includes(N); (L).some((x) => B); (L).every((x) => B); new Set(L).has(N); ((N) in (L)); Array.isArray(L)",
    '(S).startsWith(S); /^[a-z]+$/i.test(S); Number.isInteger(N); Number.isNaN(N); Boolean(N); ("a" in (R))'
  ),
  list: listed(
    "(L).map((x) => N); (L).filter((x) => B); (L).flatMap((x) => [x, N]); (L).slice(N, N); (L).concat(L, N); (B ? L : L)",
    "(L).filter((x) => x === x).toSorted((x, y) => y - x); (L).toSorted(); (L).toReversed(); [N, ...(L)].with(0, N)",
    "[...L, N]; [...new Set(L)]; [N, N]; Array.from(S).map(Number); Object.values({ ...(R), b: N })"
  ),
  record: listed(
    "({ ...(R), a: N }); ({ b: S, ...(R) }); ({ a: N, b: S, [`k${S}`]: 1 }); (B ? R : R)",
    "Object.fromEntries(Object.entries(R)); JSON.parse(JSON.stringify({ ...(R), a: 1 }))",
    "(({ a, ...rest }) => ({ a, b: S, ...rest }))(R)"
  )
}

/** Keeps texts and lists short, so that loops can't fill the memory. */
const changes: Readonly<Record<Kind, readonly string[]>> = {
  number: listed("it = N; it += N; it -= N; it *= N; it |= N; it ??= N; it ||= N; it++"),
  text: [
    "it = (S).slice(0, 40)",
    "it += S\nit = it.slice(0, 40)",
    "it &&= (S).slice(0, 40)",
    "it ||= (S).slice(0, 40)"
  ],
  truth: listed("it = B; it &&= B; it ||= B"),
  list: ["it.push(N)\nit = it.slice(-9)", "it = (L).slice(0, 9)", "it[0] = N"],
  record: ["it.a = N", 'it["b"] = it.b.slice(-9) + "!"', "it.a -= N"]
}

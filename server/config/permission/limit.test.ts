import { join, resolve } from "node:path"
import { assert, it } from "vitest"
import type { PermissionAction, PermissionRuleset } from "#common/records/permission.ts"
import { defaultRules } from "#server/config/agent/built-in.ts"
import { limitRules } from "#server/config/permission/limit.ts"
import { evaluate, evaluateFile, fromConfig, hasRule } from "#server/config/permission/rule.ts"

const order: readonly PermissionAction[] = ["allow", "ask", "deny"]
const patterns = ["*", "git *", "git push *", "git push", "rm *", "* --force", "git ?"]
const commands = ["git", "git push", "git push --force", "git x", "rm a", "rm --force", "ls"]

/** Numbers that look random but are the same in each run. */
function* numbers(seed = 1) {
  for (;;) yield (seed = (seed * 48271) % 2147483647)
}

it("never lifts what the other rules deny or ask about, and adds nothing of its own without crossing patterns", () => {
  const random = numbers()
  const pick = <A>(list: readonly A[]) => list[random.next().value! % list.length]!
  const rules = (actions: readonly PermissionAction[], allowed: readonly string[]): PermissionRuleset =>
    Array.from({ length: 1 + (random.next().value! % 5) }, () => ({
      permission: pick(["*", "bash", "edit"]),
      pattern: pick(allowed),
      action: pick(actions)
    }))
  for (let round = 0; round < 2000; round++) {
    const crosses = round % 2 === 0
    const allowed = crosses ? patterns : patterns.slice(0, 5)
    const folder = rules(["ask", "deny"], allowed)
    const own = rules(order, allowed)
    for (const other of [[...own, ...folder], rules(order, allowed)]) {
      const limited = limitRules(other, own)
      for (const command of commands) {
        const [before, limit, after] = [other, own, limited].map((ruleset) =>
          order.indexOf(evaluate("bash", command, ruleset).action)
        )
        const strict = Math.max(before!, limit!)
        const message = JSON.stringify({ other, own, command })
        if (crosses) assert.isAtLeast(after!, strict, message)
        else assert.strictEqual(after, strict, message)
      }
    }
  }
})

it("an absolute path and a relative one can mean the same file", () => {
  const root = resolve("/lab")
  const own = fromConfig({ read: { "*": "allow", [join(root, "论文/密/*")]: "deny" } })
  const rules = limitRules([...own, ...fromConfig({ read: { "论文/*": "ask" } })], own)
  const decide = (name: string) => evaluateFile("read", name, { root }, rules).action
  assert.deepStrictEqual(["论文/a.md", "论文/密/a.md", "a.md"].map(decide), ["ask", "deny", "allow"])
})

it("a permission for some files lifts no denial for their folder", () => {
  const own = fromConfig({ "*": "allow", Edit: { "./raw/": "deny" } })
  const rules = limitRules([...own, ...fromConfig({ edit: { "raw/2024/*": "allow" } })], own)
  assert.strictEqual(evaluateFile("edit", "raw/2024/a.csv", { root: resolve("/lab") }, rules).action, "deny")
})

it("a permission for some files doesn't lift the question for those with keys", () => {
  const rules = limitRules(fromConfig({ read: { "id_*": "allow", "credentials.json": "allow" } }), defaultRules)
  const decide = (name: string) => evaluateFile("read", name, { root: resolve("/lab") }, rules).action
  assert.deepStrictEqual(["id_rsa", "credentials.json", "id_list.csv"].map(decide), ["ask", "ask", "allow"])
})

it("adds no rule about what the others don't mention", () => {
  const own = fromConfig({ read: { "*": "allow", "*.env": "deny" } })
  assert.isFalse(hasRule("bash", "ls", limitRules(own, own)))
})

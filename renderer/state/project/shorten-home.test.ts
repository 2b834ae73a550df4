/*
 * Checks that the home directory must match whole path segments: `/home/林知远` merely starts with
 * `/home/林` and stays as it is.
 */
import { expect, test } from "vitest"
import { shortenHome } from "#renderer/state/project/shorten-home.ts"

test.each([
  ["/home/林/论文", "/home/林", "~/论文"],
  ["/home/林", "/home/林", "~"],
  ["/home/林知远/论文", "/home/林", "/home/林知远/论文"],
  ["C:\\Users\\林\\论文", "C:\\Users\\林", "~/论文"],
  ["/论文", "", "/论文"]
])("the path %s with the home directory %s is shown as %s", (directory, home, path) =>
  expect(shortenHome(directory, home)).toBe(path)
)

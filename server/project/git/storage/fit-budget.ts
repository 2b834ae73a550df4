// Keeps a storage repository within its budget: the oldest large versions make room for new ones, and what doesn't fit is
// left out.

import { rm } from "node:fs/promises"
import { Context, Effect } from "effect"
import { stagedIds } from "#server/project/git/objects.ts"
import { gitOptionsFor, type Repository } from "#server/project/git/repository.ts"
import { roomLeft } from "#server/project/git/storage/budget.ts"
import { listLargeVersions } from "#server/project/git/storage/local-objects.ts"
import { chooseFitting, type Sizes, totalSize } from "#server/project/git/storage/room.ts"

/** Tests lower it. */
export const RoomLeft = Context.Reference("@kestrune/RoomLeft", { defaultValue: () => roomLeft })

/** The files that had no room, by git directory. No other version is deleted for them later. */
const withoutRoom = new Map<string, Sizes>()

/** Returns the new versions that can be stored. With `mayDelete`, the oldest large versions make room for them. */
export const makeRoomFor = Effect.fnUntraced(function* (repository: Repository, files: Sizes, mayDelete: boolean) {
  const wantedBytes = totalSize(files)
  const countRoom = yield* RoomLeft
  const left = yield* Effect.tryPromise(() => countRoom(wantedBytes))
  if (wantedBytes <= left) return new Set(files.keys())
  const fitting = chooseFitting(files, new Map(), left)
  const known = withoutRoom.get(repository.gitDirectory)
  const others = [...files].filter(([name, size]) => !fitting.has(name) && known?.get(name) !== size)
  if (mayDelete && others.length > 0) {
    const leftBeside = left - totalSize(new Map([...files].filter(([name]) => fitting.has(name))))
    for (const name of yield* replaceOldVersions(repository, new Map(others), leftBeside)) fitting.add(name)
  }
  withoutRoom.set(repository.gitDirectory, new Map([...files].filter(([name]) => !fitting.has(name))))
  return fitting
})

/** Deletes old versions for those of the files that then fit, and returns these. */
const replaceOldVersions = Effect.fnUntraced(function* (repository: Repository, files: Sizes, left: number) {
  const oldVersions = yield* listOldVersions(repository)
  const oldBytes = oldVersions.reduce((sum, { size }) => sum + size, 0)
  const fitting = chooseFitting(files, new Map(), left + oldBytes)
  let missingBytes = totalSize(new Map([...files].filter(([name]) => fitting.has(name)))) - left
  for (const { path, size } of oldVersions) {
    if (missingBytes <= 0) break
    yield* Effect.tryPromise(() => rm(path))
    missingBytes -= size
  }
  return fitting
})

/**
 * Returns the large versions that only earlier snapshots contain, oldest first. A running step may have begun with those in
 * the index.
 */
const listOldVersions = Effect.fnUntraced(function* (repository: Repository) {
  const current = new Set(yield* stagedIds(gitOptionsFor(repository)))
  const versions = yield* Effect.promise(() => listLargeVersions(repository.gitDirectory))
  return versions.filter(({ id }) => !current.has(id)).toSorted((one, other) => one.modifiedMs - other.modifiedMs)
})

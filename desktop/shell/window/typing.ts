/*
 * Remembers which windows have reported typing, without keeping closed windows in memory.
 */
import type { BrowserWindow } from "electron"

const typingWindows = new WeakSet<BrowserWindow>()

export const setTyping = (window: BrowserWindow, isTyping: boolean) =>
  void (isTyping ? typingWindows.add(window) : typingWindows.delete(window))

export const isTyping = (window: BrowserWindow) => typingWindows.has(window)

/*
 * Builds label text from a call's fields, taking the first that isn't blank: status text, verb
 * with target, description, tool name.
 */
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { toPresentParticiple } from './tool-verb';

export const formatToolName = (name: string): string => name.replaceAll('_', ' ');

/**
 * Blank words are dropped, so the result can be empty, which makes toolCallLiveLabel fall through.
 */
export const joinWords = (...words: (string | undefined)[]): string =>
  words
    .map((word) => word?.trim())
    .filter(Boolean)
    .join(' ');

/** Returns a short description of what a running call is doing. */
export const toolCallLiveLabel = (call: ToolCall): string =>
  call.status_text?.trim() ||
  joinWords(toPresentParticiple(call.display_verb ?? ''), call.display_target) ||
  call.description?.trim() ||
  formatToolName(call.tool_name);

import type { ToolCall } from '../../conversation/rows/timeline-block';
import { ongoingVerb } from './tool-verb';

export const toolNameInWords = (name: string): string => name.replaceAll('_', ' ');

export const joinedWords = (...words: (string | undefined)[]): string =>
  words
    .map((word) => word?.trim())
    .filter(Boolean)
    .join(' ');

/** Returns a short description of what a running call is doing. */
export const toolCallLiveLabel = (call: ToolCall): string =>
  call.status_text?.trim() ||
  joinedWords(ongoingVerb(call.display_verb ?? ''), call.display_target) ||
  call.description?.trim() ||
  toolNameInWords(call.tool_name);

import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { commandFromArguments, parseToolCallArguments } from './tool-call-arguments';

/** The unchanged command, output and error of a tool call. */
export interface ToolCallDetails {
  command: string;
  output: string;
  error: string;
}

/**
 * Returns the text that a tool call has written to a file. It is shown instead of the call's result, which would only
 * confirm that the file was written.
 */
function findWrittenText({ status, raw_arguments_text }: ToolCall): string | undefined {
  const { file_path, content, new_text, content_encoding } =
    parseToolCallArguments(raw_arguments_text) ?? {};
  if (status !== 'completed' || !file_path || content_encoding) return undefined;
  return [content, new_text].find((text) => typeof text === 'string');
}

export function getToolCallDetails(call: ToolCall): ToolCallDetails | null {
  const details = {
    command: commandFromArguments(call.raw_arguments_text),
    output: (findWrittenText(call) ?? call.raw_result_excerpt ?? '').trimEnd(),
    error: call.raw_error_excerpt ?? '',
  };
  return Object.values(details).some(hasText) ? details : null;
}

/** Puts a text into a markdown code block, with a fence that is longer than any in the text. */
export function wrapInCodeFence(text: string, language: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text.trimEnd()}\n${fence}`;
}

export function parseToolError(excerpt: string): { heading: string; message: string } {
  const unchanged = { heading: '', message: excerpt };
  try {
    const value: unknown = JSON.parse(excerpt);
    if (!isRecord(value)) return unchanged;
    const message = [value.description, value.message].find(hasText);
    const { title } = value;
    const heading = hasText(title) && !/^\s*error\s*$/i.test(title) ? title : '';
    return message ? { heading, message } : unchanged;
  } catch {
    return unchanged;
  }
}

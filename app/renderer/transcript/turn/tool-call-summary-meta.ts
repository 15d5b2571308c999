import { isSearchCommand } from './shell-command';
import { toolVerbCategory } from './tool-verb';

const FOUND =
  /^(?<count>[\d,]+)\s+(?<unit>line|char|file|item|match)(?:e?s)?(?:\s*\([\d,]+ lines?\))?$/i;
const EXIT = /^exit\s*=\s*(-?\d+)$/i;

export interface ToolCallMeta {
  label: string;
  title?: string;
}

/** Returns a short description of a tool call's result, or an empty label for a result that isn't worth mentioning. */
export function toolCallSummaryMeta(summary: string, command: string, verb: string): ToolCallMeta {
  const text = summary.trim();
  const isLookup = ['read', 'search', 'list'].includes(toolVerbCategory(verb));
  const foundItems = isLookup ? FOUND.exec(text)?.groups : undefined;
  if (foundItems) {
    const { count = '', unit = '' } = foundItems;
    if (Number(count.replaceAll(',', '')) > 0) return { label: '' };
    return { label: unit.toLowerCase() === 'match' ? 'no matches' : 'nothing found' };
  }

  const exitCode = EXIT.exec(text)?.[1];
  if (exitCode === undefined) return { label: text };
  const code = Number(exitCode);
  if (code === 0) return { label: '' };
  // Whether a search command has found nothing. It ends with code 1 in that case.
  const foundNothing = code === 1 && isSearchCommand(command);
  return { label: foundNothing ? 'no matches' : 'ended with an error', title: `Exit code ${code}` };
}

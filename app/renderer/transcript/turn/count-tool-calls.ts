import { Wrench } from 'lucide-react';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import type { IconGlyph } from '../../kit';
import { normalizeToolFilePath } from './normalize-tool-file-path';
import { findPathOfEditedFile, findPathOfReadFile } from './tool-call-arguments';
import { isRunningToolCall } from './tool-call-kind';
import {
  type AgentName,
  findAgentNameInToolLabel,
  getFirstWord,
  type ToolVerbCategory,
  toolVerbCategory,
  toolVerbIcon,
} from './tool-verb';

/** Summarizes many tool calls in one line, such as "Read 3 files, searched 2 times". */

export interface ToolCategoryCount {
  kind: ToolVerbCategory;
  verb: string;
  count: number;
  /** Whether at least one tool call of the group is still running. */
  isOngoing: boolean;
  agents: Set<AgentName>;
}

interface CountedLabel {
  verb: string;
  /** The verb for a running call. If it is missing, `verb` is used. */
  ongoingVerb?: string;
  one: string;
  many: string;
  counting: readonly string[];
}

const counted = (verb: string, singular: string, plural: string, ...counting: string[]) => ({
  verb,
  one: singular,
  many: plural,
  counting,
});

/** The categories in the order in which they are shown. */
const LABELS: Readonly<Record<ToolVerbCategory, CountedLabel | string>> = {
  read: counted('Read', 'file', 'files', 'read'),
  search: counted('Searched', 'time', 'times'),
  list: counted('Listed', 'time', 'times'),
  edit: { ...counted('Edited', 'file', 'files', 'edit', 'write'), ongoingVerb: 'Editing' },
  run: { ...counted('Ran', 'command', 'commands', 'run'), ongoingVerb: 'Running' },
  web: 'Searched the web',
  review: 'Reviewed code',
  delegate: 'Delegated work',
  other: counted('Used', 'tool', 'tools'),
};
const ORDER = Object.keys(LABELS) as ToolVerbCategory[];

interface CountedCall {
  kind: ToolVerbCategory;
  verb: string;
  /** The file that the call read or edited. Several calls for the same file count once. */
  file: string | null;
  count: number;
  agent: AgentName | null;
}

function countFromSummary(label: CountedLabel | string, word: string, summary = ''): number {
  if (typeof label === 'string' || !label.counting.includes(word)) return 1;
  const { number, unit = '' } = /(?<number>\d+)\s+(?<unit>[a-z]+)/i.exec(summary)?.groups ?? {};
  return [label.one, label.many].includes(unit.toLowerCase()) ? Number(number) : 1;
}

function fileOf(call: ToolCall, kind: ToolVerbCategory, word: string): string | null {
  if (kind === 'read' && word === 'read') {
    return normalizeToolFilePath(
      findPathOfReadFile(call.raw_arguments_text) ?? call.display_target,
    );
  }
  return kind === 'edit' && (word === 'edit' || word === 'write')
    ? normalizeToolFilePath(findPathOfEditedFile(call.raw_arguments_text))
    : null;
}

const countedCalls = new WeakMap<ToolCall, CountedCall>();

/**
 * Extracts the data about a tool call that a summary such as "Read 3 files, ran 2 commands" needs, for example the path
 * of the file that was read.
 */
function getSummaryDataOfCall(call: ToolCall): CountedCall {
  const cached = countedCalls.get(call);
  if (cached) return cached;
  const verb = call.display_verb ?? '';
  const kind = toolVerbCategory(verb);
  const firstWord = getFirstWord(verb);
  // If a call has read several files, its summary contains their number, such as "3 files".
  const count = countFromSummary(LABELS[kind], firstWord, call.summary);
  const result = {
    kind,
    verb,
    file: fileOf(call, kind, firstWord),
    count,
    agent: findAgentNameInToolLabel(verb),
  };
  countedCalls.set(call, result);
  return result;
}

/** Returns whether a call is included in the numbers of the summary. Edits that failed or were canceled aren't. */
const isCounted = (kind: ToolVerbCategory, { status = 'completed' }: ToolCall): boolean =>
  kind !== 'edit' || !['failed', 'canceled', 'interrupted'].includes(status);

/**
 * Counts tool calls by category, in the order in which the categories are shown. Several calls for the same file count
 * once.
 */
export function countToolCallCategories(calls: readonly ToolCall[]): ToolCategoryCount[] {
  const categories = new Map<ToolVerbCategory, ToolCategoryCount>();
  const countedFiles = new Set<string>();
  for (const call of calls) {
    const { kind, verb, file, count, agent } = getSummaryDataOfCall(call);
    let category = categories.get(kind);
    if (!category) {
      category = { kind, verb, count: 0, isOngoing: false, agents: new Set() };
      categories.set(kind, category);
    }
    if (!isCounted(kind, call)) continue;

    if (isRunningToolCall(call)) category.isOngoing = true;
    if (agent) category.agents.add(agent);
    if (!file) {
      category.count += count;
      continue;
    }
    const fileKey = `${kind}:${file}`;
    if (!countedFiles.has(fileKey)) category.count++;
    countedFiles.add(fileKey);
  }
  return ORDER.flatMap((kind) => categories.get(kind) ?? []);
}

function labelOf({ kind, count, isOngoing, agents }: ToolCategoryCount): string {
  if (kind === 'delegate' && agents.size > 0) return `Asked ${[...agents].join(' and ')}`;
  const label = LABELS[kind];
  if (typeof label === 'string') return label;
  const verb = (isOngoing && label.ongoingVerb) || label.verb;
  return `${verb} ${count || 'no'} ${count > 1 ? label.many : label.one}`;
}

const MAX_IN_LINE = 3;
const lowerCaseFirst = (text: string) => text.charAt(0).toLowerCase() + text.slice(1);

export function toolCallSummaryLine(calls: readonly ToolCall[]): string {
  const labels = countToolCallCategories(calls).map(labelOf);
  const shownLabels = labels
    .slice(0, MAX_IN_LINE)
    .map((label, index) => (index === 0 ? label : lowerCaseFirst(label)));
  return [...shownLabels, ...(labels.length > MAX_IN_LINE ? ['and more'] : [])].join(', ');
}

export const toolCallSummaryIsCut = (calls: readonly ToolCall[]): boolean =>
  countToolCallCategories(calls).length > MAX_IN_LINE;

export const toolCallBreakdown = (calls: readonly ToolCall[]): string =>
  countToolCallCategories(calls).map(labelOf).join(' · ');

export function toolGroupIcon(calls: readonly ToolCall[]): IconGlyph {
  const [first] = countToolCallCategories(calls);
  return first ? toolVerbIcon(first.verb) : Wrench;
}

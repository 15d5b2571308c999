import { Wrench } from 'lucide-react';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import type { IconGlyph } from '../../kit';
import { editedFileOf, readFileOf } from './tool-call-arguments';
import { isRunningToolCall } from './tool-call-kind';
import { toolFileKey } from './tool-file-key';
import {
  type AgentName,
  agentNamedIn,
  firstWordOf,
  type ToolVerbCategory,
  toolVerbCategory,
  toolVerbIcon,
} from './tool-verb';

/** Tells of many calls in one line: "Read 3 files, searched 2 times". */

export interface ToolCategoryCount {
  kind: ToolVerbCategory;
  /** Of the first call. */
  verb: string;
  count: number;
  /** One of its calls still works. */
  isOngoing: boolean;
  agents: Set<AgentName>;
}

interface CountedLabel {
  verb: string;
  /** Until the last call is done, where the difference matters. */
  ongoingVerb?: string;
  one: string;
  many: string;
  /** Verbs whose calls tell in their summary how many they were. */
  counting: readonly string[];
}

const counted = (verb: string, one: string, many: string, ...counting: string[]) => ({
  verb,
  one,
  many,
  counting,
});

/** In the order in which they are shown. */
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
  /** Calls with the same file count once. */
  file: string | null;
  count: number;
  agent: AgentName | null;
}

function countFromSummary(label: CountedLabel | string, word: string, summary = ''): number {
  if (typeof label === 'string' || !label.counting.includes(word)) return 1;
  const [, number, unit = ''] = /(\d+)\s+([a-z]+)/i.exec(summary) ?? [];
  return [label.one, label.many].includes(unit.toLowerCase()) ? Number(number) : 1;
}

function fileOf(call: ToolCall, kind: ToolVerbCategory, word: string): string | null {
  if (kind === 'read' && word === 'read') {
    return toolFileKey(readFileOf(call.raw_arguments_text) ?? call.display_target);
  }
  return kind === 'edit' && (word === 'edit' || word === 'write')
    ? toolFileKey(editedFileOf(call.raw_arguments_text))
    : null;
}

/** Groups are counted anew with each of their calls, whose arguments are long texts. */
const known = new WeakMap<ToolCall, CountedCall>();

function countCall(call: ToolCall): CountedCall {
  const held = known.get(call);
  if (held) return held;
  const verb = call.display_verb ?? '';
  const kind = toolVerbCategory(verb);
  const word = firstWordOf(verb);
  const count = countFromSummary(LABELS[kind], word, call.summary);
  const made = { kind, verb, file: fileOf(call, kind, word), count, agent: agentNamedIn(verb) };
  known.set(call, made);
  return made;
}

/** A file counts as edited, or as being edited, only where nothing kept the edit from being made. */
const isCounted = (kind: ToolVerbCategory, { status = 'completed' }: ToolCall): boolean =>
  kind !== 'edit' || !['failed', 'canceled', 'interrupted'].includes(status);

export function countToolCallCategories(calls: readonly ToolCall[]): ToolCategoryCount[] {
  const counts = new Map<ToolVerbCategory, ToolCategoryCount>();
  const files = new Set<string>();
  for (const call of calls) {
    const { kind, verb, file, count, agent } = countCall(call);
    const entry = counts.get(kind) ?? { kind, verb, count: 0, isOngoing: false, agents: new Set() };
    counts.set(kind, entry);
    if (!isCounted(kind, call)) continue;
    entry.isOngoing ||= isRunningToolCall(call);
    const key = file && `${kind}:${file}`;
    if (!key) entry.count += count;
    else if (!files.has(key)) entry.count++;
    if (key) files.add(key);
    if (agent) entry.agents.add(agent);
  }
  return ORDER.flatMap((kind) => counts.get(kind) ?? []);
}

function labelOf({ kind, count, isOngoing, agents }: ToolCategoryCount): string {
  if (kind === 'delegate' && agents.size > 0) return `Asked ${[...agents].join(' and ')}`;
  const label = LABELS[kind];
  if (typeof label === 'string') return label;
  const verb = (isOngoing && label.ongoingVerb) || label.verb;
  return `${verb} ${count || 'no'} ${count > 1 ? label.many : label.one}`;
}

const MOST_IN_LINE = 3;
const startingLow = (text: string) => text.charAt(0).toLowerCase() + text.slice(1);

export function toolCallSummaryLine(calls: readonly ToolCall[]): string {
  const labels = countToolCallCategories(calls).map(labelOf);
  const shown = labels
    .slice(0, MOST_IN_LINE)
    .map((label, place) => (place === 0 ? label : startingLow(label)));
  return [...shown, ...(labels.length > MOST_IN_LINE ? ['and more'] : [])].join(', ');
}

export const toolCallSummaryIsCut = (calls: readonly ToolCall[]): boolean =>
  countToolCallCategories(calls).length > MOST_IN_LINE;

/** All of what the line tells the beginning of. */
export const toolCallBreakdown = (calls: readonly ToolCall[]): string =>
  countToolCallCategories(calls).map(labelOf).join(' · ');

export function toolGroupIcon(calls: readonly ToolCall[]): IconGlyph {
  const [first] = countToolCallCategories(calls);
  return first ? toolVerbIcon(first.verb) : Wrench;
}

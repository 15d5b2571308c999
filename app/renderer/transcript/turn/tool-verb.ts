/*
 * Classifies a verb phrase by its first word and derives the row's icon and the verb's tense from
 * that. The word lists drive both: a word missing from them gets the fallback icon, and its phrase
 * is left unchanged unless OTHER_VERBS contains it.
 */
import {
  BookOpen,
  Globe,
  PenLine,
  ScanSearch,
  Search,
  SquareTerminal,
  Users,
  Wrench,
} from 'lucide-react';
import { ClaudeLogo, type IconGlyph, OpenAILogo } from '../../kit';

export type ToolVerbCategory =
  'read' | 'search' | 'list' | 'edit' | 'run' | 'web' | 'review' | 'delegate' | 'other';

/**
 * Words are separated by single spaces and written in lower case, as getFirstWord returns them.
 * Past forms are listed too, so that "Edited" gets the same icon as "Edit".
 */
const WORDS: Readonly<Record<Exclude<ToolVerbCategory, 'other'>, string>> = {
  read: 'read inspect inspected count compare get explore explored investigate view fetch fetched',
  search: 'search searched find found',
  list: 'list listed',
  edit: 'edit edited write wrote create created revise apply applied implement implemented fix move rename delete change changed',
  run: 'run ran stop check test build install execute',
  web: 'browse navigate web',
  review: 'review reviewed',
  delegate: 'delegate delegated',
};

/**
 * Inverts WORDS into a lookup by word. A word listed under two categories would end up in the
 * later one.
 */
const categories = new Map(
  Object.entries(WORDS).flatMap(([category, words]) =>
    words.split(' ').map((word) => [word, category as ToolVerbCategory]),
  ),
);

const ICONS: Readonly<Record<ToolVerbCategory, IconGlyph>> = {
  read: BookOpen,
  search: Search,
  list: BookOpen,
  edit: PenLine,
  run: SquareTerminal,
  web: Globe,
  review: ScanSearch,
  delegate: Users,
  other: Wrench,
};

/**
 * "Search for" gives "search", and a blank phrase gives an empty string.
 */
export const getFirstWord = (phrase: string): string =>
  phrase.trim().split(/\s/, 1)[0]?.toLowerCase() ?? '';

export const toolVerbCategory = (verb: string): ToolVerbCategory =>
  categories.get(getFirstWord(verb)) ?? 'other';

export type AgentName = 'Claude' | 'Codex';

export function findAgentNameInToolLabel(toolLabel: string): AgentName | null {
  // Codex is tested first, so it wins in a label that names both agents.
  if (/codex/i.test(toolLabel)) return 'Codex';
  return /claude/i.test(toolLabel) ? 'Claude' : null;
}

export function toolVerbIcon(verb: string): IconGlyph {
  const category = toolVerbCategory(verb);
  // "Delegated to Codex" gets a logo, but "Codex" alone isn't a delegating verb and gets the icon
  // for "other".
  const agent = category === 'delegate' && findAgentNameInToolLabel(verb);
  if (agent) return agent === 'Claude' ? ClaudeLogo : OpenAILogo;
  return ICONS[category];
}

/**
 * These verbs have no category, but pastTenseVerb may still inflect them.
 */
const OTHER_VERBS = ['record', 'update', 'claim', 'select', 'submit', 'complete'];
/**
 * Words that are already in the past tense, look the same in it, or aren't verbs.
 */
const UNCHANGED = ['read', 'ran', 'wrote', 'found', 'web'];
const IRREGULAR = new Map([
  ['run', 'Ran'],
  ['write', 'Wrote'],
  ['get', 'Got'],
  ['find', 'Found'],
  ['stop', 'Stopped'],
  ['build', 'Built'],
  ['apply', 'Applied'],
  ['submit', 'Submitted'],
]);

/** Turns a verb for editing files, such as "Edit", into "Editing" for a running call. */
export function toPresentParticiple(phrase: string): string {
  const verb = getFirstWord(phrase);
  // Past forms such as "Wrote" and "Edited" are in the edit category too, and must not become
  // "Wroteing".
  if (toolVerbCategory(verb) !== 'edit' || verb === 'wrote' || verb.endsWith('ed')) return phrase;
  const [, ...rest] = phrase.trim().split(/\s+/);
  // Drops a final "e" first: "write" becomes "writing", while "edit" becomes "editing".
  const ongoing = `${verb.replace(/e$/, '')}ing`;
  return [ongoing.charAt(0).toUpperCase() + ongoing.slice(1), ...rest].join(' ');
}

/** Turns a verb such as "Search" into "Searched" for a completed call. */
export function pastTenseVerb(phrase: string): string {
  const verb = getFirstWord(phrase);
  const isKnown = categories.has(verb) || OTHER_VERBS.includes(verb);
  if (!isKnown || UNCHANGED.includes(verb) || verb.endsWith('ed')) return phrase;
  // "move" takes a "d" and "search" an "ed". Verbs that change otherwise, such as "stop" with its
  // doubled consonant, need an entry in IRREGULAR.
  const past = IRREGULAR.get(verb) ?? `${verb}${verb.endsWith('e') ? 'd' : 'ed'}`;
  const [, ...rest] = phrase.trim().split(/\s+/);
  // Only the first word changes, so "Search for" becomes "Searched for".
  return [past.charAt(0).toUpperCase() + past.slice(1), ...rest].join(' ');
}

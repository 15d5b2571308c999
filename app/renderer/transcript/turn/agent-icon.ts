import { Bot, Bug, FlaskConical, Gauge, PenLine, Scan, ScanSearch, Search } from 'lucide-react';
import type { IconGlyph } from '../../kit';

const ICONS: readonly (readonly [RegExp, IconGlyph])[] = [
  [/research|investigat|explor/i, Search],
  [/review|audit|inspect/i, ScanSearch],
  [/test/i, FlaskConical],
  [/debug|fix/i, Bug],
  [/writ|doc|draft|copy/i, PenLine],
  [/analy|scan/i, Scan],
  [/perf|bench/i, Gauge],
];

/** Returns an icon for a background agent's task, based on words in its role and title. */
export const getAgentIcon = (role: string, title: string): IconGlyph =>
  ICONS.find(([words]) => words.test(`${role} ${title}`))?.[1] ?? Bot;

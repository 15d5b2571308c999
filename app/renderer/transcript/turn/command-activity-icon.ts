import {
  Database,
  FlaskConical,
  Gauge,
  GitBranch,
  Globe,
  Hammer,
  Package,
  Rocket,
  SquareTerminal,
} from 'lucide-react';
import type { IconGlyph } from '../../kit';

/** The first match applies. */
const ICONS: readonly (readonly [RegExp, IconGlyph])[] = [
  [/\b(?:tests?|vitest|jest|pytest|playwright|e2e|spec)\b/i, FlaskConical],
  [/\b(?:bench(?:mark)?|autocannon|lighthouse|perf|profil\w*|load test)\b/i, Gauge],
  [/\b(?:dev server|serve|server|vite|next dev|preview|localhost|start)\b/i, Globe],
  [/\b(?:build|compile|tsc|typecheck|lint|bundle)\b/i, Hammer],
  [/\b(?:deploy|release|publish)\b/i, Rocket],
  [/\b(?:install|pnpm i|npm i|uv sync|pip install|dependenc\w*)\b/i, Package],
  [/\b(?:git|branch|rebase|merge|commit)\b/i, GitBranch],
  [/\b(?:migrat\w*|database|db|sql|seed)\b/i, Database],
];

/** Returns an icon for a background command, based on words in its title and text. */
export const commandActivityIcon = (title: string, command: string): IconGlyph =>
  ICONS.find(([words]) => words.test(`${title} ${command}`))?.[1] ?? SquareTerminal;

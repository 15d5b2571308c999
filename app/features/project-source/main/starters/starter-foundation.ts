import type { TemplateStarter } from './starter-source';

export interface StarterFoundation {
  /** The commits of the starters' repositories that go with these files. */
  revisions: Record<TemplateStarter, string>;
  /** The texts of all files that projects get besides, by path. */
  files: Record<string, string>;
}

/** Written by the build, as JSON. */
declare const __VOSTREL_SHADCN_FOUNDATION__: string;

/** Large, and needed only by those who begin with a starter: import this module when you do. */
export const STARTER_FOUNDATION: StarterFoundation = JSON.parse(__VOSTREL_SHADCN_FOUNDATION__);

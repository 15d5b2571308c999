import type { TemplateStarter } from './starter-source';

export interface StarterFoundation {
  /** The commits of the starters' repositories that fit these files. */
  revisions: Record<TemplateStarter, string>;
  /** The content of all files that are added to projects, by path. */
  files: Record<string, string>;
}

/** The build replaces this with a JSON text. */
declare const __VOSTREL_SHADCN_FOUNDATION__: string;

/** This text is large, so import this module only when a project is created from a starter. */
export const STARTER_FOUNDATION: StarterFoundation = JSON.parse(__VOSTREL_SHADCN_FOUNDATION__);

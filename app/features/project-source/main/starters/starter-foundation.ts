import type { TemplateStarter } from './starter-source';

export interface StarterFoundation {
  /** The commit of each starter's repository from which new projects are created. */
  revisions: Record<TemplateStarter, string>;
  /** The files that new projects get in addition to the starter's own files. Maps each file's path to its content. */
  files: Record<string, string>;
}

/** The build replaces this name with the JSON text of a `StarterFoundation`. */
declare const __VOSTREL_SHADCN_FOUNDATION__: string;

/** The files that are added to each starter. Import this module only when a project is created, because it is large. */
export const STARTER_FOUNDATION: StarterFoundation = JSON.parse(__VOSTREL_SHADCN_FOUNDATION__);

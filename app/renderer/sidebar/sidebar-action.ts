import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

/** Something that can be done with a chat or a project. Menus and rows read the same records. */
export interface SidebarAction<Subject> {
  id: string;
  label: string | ((subject: Subject) => string);
  icon: LucideIcon;
  /** Where it is absent, always. */
  isOffered?(subject: Subject): boolean;
  /** It is under way: its icon turns. */
  isBusy?(subject: Subject): boolean;
  isDisabled?(subject: Subject): boolean;
  /** Why it can't be done now. */
  disabledReason?(subject: Subject): string | null;
  /** Stands after the entry, for what else there is to say or do about it. */
  aside?(subject: Subject): ReactNode;
  /** Takes something away. */
  isDangerous?: boolean;
  run(subject: Subject): void | Promise<void>;
}

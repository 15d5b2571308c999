import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

/** An action for a chat or a project, as used by menus and rows. */
export interface SidebarAction<Subject> {
  id: string;
  label: string | ((subject: Subject) => string);
  icon: LucideIcon;
  isOffered?(subject: Subject): boolean;
  /** Whether the action is in progress. Its icon spins during that time. */
  isBusy?(subject: Subject): boolean;
  isDisabled?(subject: Subject): boolean;
  /** Why the action isn't available now, or null if it is. */
  disabledReason?(subject: Subject): string | null;
  /** Additional content next to the menu item, such as a hint. */
  aside?(subject: Subject): ReactNode;
  /** Whether the action is destructive, and highlighted as such. */
  isDangerous?: boolean;
  run(subject: Subject): void | Promise<void>;
}

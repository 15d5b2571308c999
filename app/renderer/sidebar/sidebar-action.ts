import type { LucideIcon } from 'lucide-react';

/** Something that can be done with a chat or a project. Menus and rows read the same records. */
export interface SidebarAction<Subject> {
  id: string;
  label: string | ((subject: Subject) => string);
  icon: LucideIcon;
  /** Where it is absent, always. */
  isOffered?(subject: Subject): boolean;
  /** Why it can't be done now. */
  disabledReason?(subject: Subject): string | null;
  /** Takes something away. */
  isDangerous?: boolean;
  run(subject: Subject): void | Promise<void>;
}

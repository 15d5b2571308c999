import { useMemo, useState } from 'react';

/** The menu of a chat, of the open project, or of a project in the list of the project selector. */
type MenuKind = 'chat' | 'active-project' | 'listed-project';

export interface OpenMenu {
  kind: MenuKind;
  subjectId: string;
  anchor: HTMLElement;
}

export interface SidebarMenus {
  /** The menu that is open. Only one can be open at a time. */
  openMenu: OpenMenu | null;
  isOpen(kind: MenuKind, subjectId: string | undefined): boolean;
  toggleMenu(kind: MenuKind, subjectId: string, anchor: HTMLElement): void;
  closeMenu(): void;
}

/** Manages which menu of the sidebar is open. */
export function useSidebarMenus(): SidebarMenus {
  const [openMenu, setOpenMenu] = useState<OpenMenu | null>(null);
  return useMemo(() => {
    const isOpen: SidebarMenus['isOpen'] = (kind, subjectId) =>
      openMenu?.kind === kind && openMenu.subjectId === subjectId;
    return {
      openMenu,
      isOpen,
      toggleMenu: (kind, subjectId, anchor) =>
        setOpenMenu(isOpen(kind, subjectId) ? null : { kind, subjectId, anchor }),
      closeMenu: () => setOpenMenu(null),
    };
  }, [openMenu]);
}

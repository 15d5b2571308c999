import { useMemo, useState } from 'react';

/** A chat's menu, the one of the project that the user is in, or of one in the selector's list. */
type MenuKind = 'chat' | 'active-project' | 'listed-project';

export interface OpenMenu {
  kind: MenuKind;
  subjectId: string;
  anchor: HTMLElement;
}

export interface SidebarMenus {
  /** One at a time in the whole sidebar. */
  openMenu: OpenMenu | null;
  isOpen(kind: MenuKind, subjectId: string | undefined): boolean;
  toggleMenu(kind: MenuKind, subjectId: string, anchor: HTMLElement): void;
  closeMenu(): void;
}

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

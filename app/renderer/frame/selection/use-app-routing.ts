import { useEffect, useState, useSyncExternalStore } from 'react';
import type { HistoryControls } from '../../services/navigation/route-history';
import type { SelectedChatAndProject } from './selection';
import { SelectionStore } from './selection-owner';

export interface AppRouting {
  owner: SelectionStore;
  selection: SelectedChatAndProject;
  historyControls: HistoryControls;
}

/** Tracks which page, chat and project are open, and keeps them in sync with the window's address. */
export function useAppRouting(userId: string | null): AppRouting {
  const [owner] = useState(() => new SelectionStore(userId));
  useEffect(() => owner.followAddress(), [owner]);
  return {
    owner,
    selection: useSyncExternalStore(owner.subscribe, owner.getSelection),
    historyControls: useSyncExternalStore(owner.subscribe, owner.getHistoryControls),
  };
}

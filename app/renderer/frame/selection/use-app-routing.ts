import { useEffect, useState, useSyncExternalStore } from 'react';
import type { HistoryControls } from '../../services/navigation/route-history';
import type { Selection } from './selection';
import { SelectionStore } from './selection-owner';

export interface AppRouting {
  owner: SelectionStore;
  selection: Selection;
  historyControls: HistoryControls;
}

/** Returns the account's current selection, and the store that changes it. */
export function useAppRouting(userId: string | null): AppRouting {
  const [owner] = useState(() => new SelectionStore(userId));
  useEffect(() => owner.followAddress(), [owner]);
  return {
    owner,
    selection: useSyncExternalStore(owner.subscribe, owner.getSelection),
    historyControls: useSyncExternalStore(owner.subscribe, owner.getHistoryControls),
  };
}

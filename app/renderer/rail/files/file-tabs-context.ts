import { createContext, useContext, useSyncExternalStore } from 'react';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import type { FileTabsOwner } from './file-tabs-owner';

const OwnerContext = createContext<FileTabsOwner | null>(null);
export const FileTabsProvider = OwnerContext.Provider;

/** Returns the files that are open in the side panel. Can only be used within the side panel. */
export function useFileTabs() {
  const owner = useContext(OwnerContext);
  if (!owner) throw new Error('useFileTabs must be used within the side panel');
  const state = useFreezeValueWhilePageCloses(
    useSyncExternalStore(owner.subscribe, owner.getState),
  );
  return { owner, state, place: state.place };
}

import { useEffect, useState } from 'react';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';

type Flags = Readonly<Record<string, boolean>>;

const storage = () => windowStorage('localStorage');

function readFlags(key: string, defaults: Flags): Flags {
  const stored = parseStoredRecord(readStored(storage(), key)) ?? {};
  return {
    ...defaults,
    ...Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, Boolean(value)])),
  };
}

/** What the user has folded away, also after a restart. */
function useStoredFlags(key: string, defaults: Flags = {}) {
  const [flags, setFlags] = useState(() => readFlags(key, defaults));
  useEffect(() => writeStored(storage(), key, JSON.stringify(flags)), [key, flags]);
  const toggle = (name: string) => setFlags((held) => ({ ...held, [name]: !held[name] }));
  return { flags, toggle };
}

export const useCollapsedSections = () =>
  useStoredFlags('sidebar.collapsedSections', { pinned: false, shared: false, projects: false });

/** By project id; "none" for the chats without a project. */
export const useCollapsedProjects = () => useStoredFlags('sidebar.collapsedProjects').flags;

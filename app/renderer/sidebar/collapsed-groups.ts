import { useEffect, useState } from 'react';
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';

type Flags = Readonly<Record<string, boolean>>;

const storage = () => getWindowStorage('localStorage');

function readFlags(key: string, defaults: Flags): Flags {
  const stored = parseStoredRecord(readStoredText(storage(), key)) ?? {};
  return {
    ...defaults,
    ...Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, Boolean(value)])),
  };
}

/** Manages which groups are collapsed, and stores that across restarts. */
function useStoredFlags(key: string, defaults: Flags = {}) {
  const [flags, setFlags] = useState(() => readFlags(key, defaults));
  useEffect(() => writeStoredText(storage(), key, JSON.stringify(flags)), [key, flags]);
  const toggle = (name: string) => setFlags((current) => ({ ...current, [name]: !current[name] }));
  return { flags, toggle };
}

export const useCollapsedSections = () =>
  useStoredFlags('sidebar.collapsedSections', { pinned: false, shared: false, projects: false });

/** Returns the collapsed projects by ID. The key `none` stands for the chats without a project. */
export const useCollapsedProjects = () => useStoredFlags('sidebar.collapsedProjects').flags;

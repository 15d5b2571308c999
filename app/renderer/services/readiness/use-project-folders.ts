import { useEffect } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import { projectFolders } from '../platform/main-process';

/** The main process works only in folders that it knows to be projects of the account. */
export function useProjectFolders(): void {
  useEffect(() => {
    const register = projectFolders()?.registerProjectPath;
    if (!register) return;
    cloudApi.listProjects().then(
      (projects) => {
        for (const { path } of projects) if (path) register(path).catch(() => {});
      },
      () => {},
    );
  }, []);
}

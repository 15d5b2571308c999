import { useEffect } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import { getProjectFoldersApi } from '../platform/main-process';

/** Registers the folders of the account's projects, because the main process refuses to work in any other folder. */
export function useRegisterProjectFolders(): void {
  useEffect(() => {
    const register = getProjectFoldersApi()?.registerProjectPath;
    if (!register) return;
    cloudApi.listProjects().then(
      (projects) => {
        for (const { path } of projects) if (path) register(path).catch(() => {});
      },
      () => {},
    );
  }, []);
}

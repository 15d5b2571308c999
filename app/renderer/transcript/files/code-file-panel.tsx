import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import { DotMatrixSpinner } from '../../kit';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { usePlatform } from '../../services/platform/platform-provider';
import { DocumentPanelError } from './document-panel-error';
import { languageFromPath } from './language-from-path';
import { classifyPreviewError } from './preview-error';
import { useFileWatch } from './use-file-watch';
import { VirtualCodeLines } from './virtual-code-lines';
import './code-file-panel.css';

const NO_PROJECT = 'Open the source project to view this file.';
const NOT_SAVED = 'Could not save the file';

/** The functions that the toolbar above the file calls. */
export interface CodeFilePanelHandle {
  copy(): Promise<void>;
  download(): Promise<void>;
}

interface CodeFilePanelProps {
  /** The path of the file, relative to the project folder. */
  path: string;
  projectPath: string | null;
  /** If the file is on another computer, the chat through which it is read. */
  remoteConversationId?: string | null;
  /** The file is read again when this value changes. */
  refreshToken?: unknown;
  /** The line to scroll to. Pass a new object to scroll to the same line again. */
  target?: { line: number };
  ref?: Ref<CodeFilePanelHandle>;
}

function absolutePath(projectPath: string, path: string): string {
  const separator = projectPath.includes('\\') && !projectPath.includes('/') ? '\\' : '/';
  return projectPath.replace(/[\\/]+$/, '') + separator + path.replace(/^[\\/]+/, '');
}

/** Shows a text file of the project, and updates it when the file changes. Needs a new `key` for each file. */
function OpenCodeFile(props: CodeFilePanelProps) {
  const { path, projectPath, remoteConversationId = null, refreshToken, target, ref } = props;
  const platform = usePlatform();
  const localPath = projectPath && !remoteConversationId ? absolutePath(projectPath, path) : null;
  const [content, setContent] = useState<string | null>(null);
  const [loadError, setLoadError] = useState<string | null>(null);
  const [actionError, setActionError] = useState<string | null>(null);
  const lastLoad = useRef(0);

  async function read(): Promise<string> {
    if (remoteConversationId)
      return hostOperationClient.readProjectText(remoteConversationId, path);
    return platform.readFile(localPath ?? '');
  }
  async function load(): Promise<void> {
    const number = ++lastLoad.current;
    const isLast = () => number === lastLoad.current;
    if (!localPath && !remoteConversationId) return setLoadError(NO_PROJECT);
    try {
      const text = await read();
      if (!isLast()) return;
      setContent(text);
      setLoadError(null);
    } catch (error) {
      if (isLast()) setLoadError(`Could not read ${path}: ${classifyPreviewError(error).message}`);
    }
  }
  const loadNow = useEffectEvent(() => void load());
  // biome-ignore lint/correctness/useExhaustiveDependencies: must read the file again whenever `refreshToken` changes
  useEffect(() => {
    loadNow();
    return () => void lastLoad.current++;
  }, [refreshToken]);
  useFileWatch(content === null ? null : localPath, load);

  async function save() {
    const name = path.split(/[\\/]/).at(-1) || 'file.txt';
    if (localPath) return platform.saveFileAs(localPath, name);
    if (!remoteConversationId) return null;
    const bytes = await hostOperationClient.readProjectFileBytes(remoteConversationId, path);
    return platform.saveBytesAs(bytes, name);
  }
  useImperativeHandle(ref, () => ({
    async copy() {
      if (content !== null) await navigator.clipboard.writeText(content);
    },
    async download() {
      setActionError(null);
      try {
        const result = await save();
        if (result && !result.success) setActionError(result.error || NOT_SAVED);
      } catch (error) {
        setActionError(getErrorMessage(error));
      }
    },
  }));

  return (
    <div className="code-file-panel">
      {actionError && <DocumentPanelError>{actionError}</DocumentPanelError>}
      {loadError && <DocumentPanelError>{loadError}</DocumentPanelError>}
      {!loadError && content === null && (
        <p className="code-file-panel__loading" role="status">
          <DotMatrixSpinner size={16} />
          Loading file…
        </p>
      )}
      {!loadError && content !== null && (
        <VirtualCodeLines content={content} language={languageFromPath(path)} target={target} />
      )}
    </div>
  );
}

export function CodeFilePanel(props: CodeFilePanelProps) {
  const { projectPath, remoteConversationId, path } = props;
  return (
    <OpenCodeFile key={JSON.stringify([projectPath, remoteConversationId, path])} {...props} />
  );
}

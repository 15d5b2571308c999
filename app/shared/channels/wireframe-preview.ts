import type { IpcResult } from '../ipc-result';
import { createRequestChannel } from './channel';

export interface WireframePreviewRequest {
  /** Identifies the preview. The caller chooses this id: the window uses the id of the tab. */
  previewId: string;
  projectPath: string;
  /** The path of the wireframe's file in the project. */
  path: string;
  artifactId?: string;
  scopeId?: string;
  expectedRevision?: number;
  expectedContentHash?: string;
}

export interface WireframePreviewDescription {
  title?: string;
  revision?: number;
  contentHash?: string;
}

/** The position and size of the preview, relative to the window's content area. */
export interface WireframePreviewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
  visible: boolean;
  reason?: 'layout' | 'resize' | 'hide';
}

export interface WireframePreviewPlacement {
  previewId: string;
  bounds: WireframePreviewBounds;
}

export const wireframePreviewChannels = {
  open: createRequestChannel<
    [request: WireframePreviewRequest],
    IpcResult<WireframePreviewDescription>
  >('wireframePreview:open', 1),
  setBounds: createRequestChannel<[placement: WireframePreviewPlacement], { success: true }>(
    'wireframePreview:setBounds',
    1,
  ),
  close: createRequestChannel<[previewId: string], { success: true }>('wireframePreview:close', 1),
};

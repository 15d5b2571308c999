import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PermittedFolders } from './project-paths';
import { previewWireframe } from './wireframe-tools';

/** Runs a tool for the desktop itself, and not for an agent. Only the tool that previews wireframes is supported. */
export async function runToolRequestedByDesktop(
  request: ToolRequest,
  paths: PermittedFolders,
): Promise<ToolResult> {
  const { toolCallId, params } = request;
  if (params?.$case === 'wireframePreview') {
    const { wireframePreview } = params;
    const folder = await paths.find(wireframePreview.projectPath);
    return {
      toolCallId,
      outcome: {
        $case: 'wireframePreview',
        wireframePreview: await previewWireframe(wireframePreview, folder),
      },
    };
  }
  const failure = {
    code: 'unsupported_tool',
    message: 'Only agents can use this tool.',
    recoverable: false,
  };
  return { toolCallId, outcome: { $case: 'failure', failure } };
}

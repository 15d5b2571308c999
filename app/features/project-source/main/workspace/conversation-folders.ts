import { canonicalPathKey } from '../../../../../base/node/canonical-path';

/** In which folder of this computer each conversation works, for as long as the application runs. */
export class ConversationFolders {
  private readonly folders = new Map<string, string>();

  find = (conversationId: string): string | null => this.folders.get(conversationId) ?? null;

  bind = (conversationId: string, folder: string): void => {
    const before = this.find(conversationId);
    if (before && canonicalPathKey(before) === canonicalPathKey(folder)) return;
    this.folders.set(conversationId, folder);
  };

  forget = (conversationId: string): void => {
    this.folders.delete(conversationId);
  };
}

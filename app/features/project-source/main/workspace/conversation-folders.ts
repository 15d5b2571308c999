import { isSameFolder } from '../../../../../base/node/canonical-path';

/** In which folder of this computer each conversation works, for as long as the application runs. */
export class ConversationFolders {
  private readonly folders = new Map<string, string>();

  /** `follow` hears of each folder that a conversation comes to. */
  constructor(
    private readonly follow: (conversationId: string, folder: string) => void = () => {},
  ) {}

  find = (conversationId: string): string | null => this.folders.get(conversationId) ?? null;

  bind = (conversationId: string, folder: string): void => {
    if (isSameFolder(this.find(conversationId), folder)) return;
    this.folders.set(conversationId, folder);
    this.follow(conversationId, folder);
  };

  forget = (conversationId: string): void => {
    this.folders.delete(conversationId);
  };
}

export interface PermissionOverlayProps {
  /** Null where no chat is on screen: then the first question of any chat shows. */
  activeConversationId: string | null;
}

/** Where the move of a conversation's work between this computer and the cloud stands. */
export type RuntimeHandoffPhase =
  | 'idle'
  | 'securing'
  | 'cloud_queued'
  | 'allocating'
  | 'restoring'
  | 'snapshotting'
  | 'provisioning'
  | 'starting'
  | 'syncing'
  | 'rebinding'
  | 'active_cloud'
  | 'resuming_local'
  | 'failed';

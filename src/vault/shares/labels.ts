/** Fixed words in what an installation seals and signs. The service for sharing checks the proofs by the same ones. */
export const SHARE_LABELS = {
  wrap: 'zuv-vault-wrap',
  keyProof: 'zuv-key',
  deviceProof: 'telegram',
  /** What a device proof is for. */
  poll: 'poll',
  ack: 'ack',
};

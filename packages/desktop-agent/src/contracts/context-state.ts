/** The two texts that go ahead of the messages, each as an exchange of its own. */
export interface CacheConfig {
  pinnedContent?: string;
  compactedSummary?: string;
}

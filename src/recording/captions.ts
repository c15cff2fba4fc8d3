/** The live captions of the running recording. Published as `kxStreamASR`. */
export const captions = {
  /** Starts them for a new recording; late results of an earlier one are ignored from now on. */
  async start(_options: { microphone?: MediaStream; native?: boolean } = {}): Promise<void> {},
  pause(): void {},
  resume(): void {},
  /** Resolves once the last words are in, soon in any case. */
  async stop(): Promise<void> {},
  /** Final text and the sentence under way. */
  text: (): string => '',
};

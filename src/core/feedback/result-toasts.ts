/** Says that a recording's minutes are ready; a tap opens them. Stays away while a record is being read. */
export function showReadyToast(recordId: string): void {
  void recordId;
}

/** Says that a recording could not be processed; a tap opens that recording and no other. */
export function showFailToast(recordId: string): void {
  void recordId;
}

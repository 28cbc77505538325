/** The isolated script's line to the main process. Messages are plain JSON data. */
export interface Link {
  /** True in a window that holds only a dialog. */
  bare: boolean;
  menuBar: boolean;
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
}

/**
 * The attributes of a form that the person saves. While that goes on, its fields take no text: it would be gone together
 * with what is being saved.
 */
export const savedWith = (save: () => unknown, isBusy: boolean) => ({
  onSubmit(event: Event) {
    event.preventDefault();
    void save();
  },
  onBeforeInput(event: Event) {
    if (isBusy) event.preventDefault();
  },
});

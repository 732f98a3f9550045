// A page with a draft: it lets the window go only once the draft is saved, and counts how often it was asked.
const [draft, save, asked] = ["textarea", "button", "output"].map((name) => document.querySelector(name));
let isDirty = false;

draft.addEventListener("input", () => {
  isDirty = true;
});
save.addEventListener("click", () => {
  isDirty = false;
});
window.brimelDesktop.onBeforeClose(() => {
  asked.value = Number(asked.value) + 1;
  if (!isDirty) window.brimelDesktop.confirmClose();
});

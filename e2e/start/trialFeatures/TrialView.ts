export default function TrialView() {
  return "The trial's own view";
}

export default function DigitalHumanPage() {
  return null;
}

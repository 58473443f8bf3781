import "./styles/main.css";
import { bootRenderer } from "./shell/boot/bootRenderer.tsx";

void bootRenderer();

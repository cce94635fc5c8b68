// What a draw with new constants costs through an effect and its device context, against the same calls
// written directly in OpenGL.

#include "bench/effect.h"
#include "bench/ratio.h"
#include "engine/graphics/effectsframework/kzshaderparameterbundle.h"

#include <epoxy/gl.h>

namespace {

constexpr u32 cDraws = 10000;
// The triangles below are 0.1 of clip space wide, which is 3.2 pixels here.
constexpr u32 cSize = 64; // so small that the pixels cost little

constexpr char cEffect[] = R"(/* effect
{ "techniques": [{ "name": "Plain", "vertex": "VS", "pixel": "PS", "layout": "Pos", "states": { "DepthTest": false } }] }
*/
cbuffer BenchConstants : register(b0) { row_major float4x4 gWorldMatrix; float4 gColor; };
float4 VS(float3 position : POSITION) : SV_Position { return mul(float4(position, 1), gWorldMatrix); }
float4 PS() : SV_Target0 { return gColor; }
)";

constexpr f32 cTriangle[] = {0, 0, 0, 0, 0.1f, 0, 0.1f, 0, 0};

// Laid out like the std140 block in DirectDraws, the matrix first and the color at byte 64, so
// that it can be uploaded as it is. The same matrix serves both shaders: row_major with the vector
// on the left in HLSL reads memory as GLSL's column-major mat4 does with the vector on the right.
struct Constants {
    KZMatrix44 world;
    f32 color[4];
};

Constants GetConstants(u32 draw) {
    Constants constants = {{}, {draw / f32(cDraws), 0, 0, 1}};
    // Places the draws on a grid of 100 by 100 in steps of 0.02, from -1 up. Draw 250 is in column
    // 50 and row 2, at (0, -0.96). The division by 100 must stay an integer one, or the rows would
    // slant.
    constants.world.SetTranslation({draw % 100 * 0.02f - 1, draw / 100 * 0.02f - 1, 0});
    return constants;
}

// The comparison: the same triangle, constants and target size with nothing between the loop and
// OpenGL. The constructor makes its objects without binding them, but it needs a current context,
// so the device has to exist first.
class DirectDraws {
public:
    DirectDraws() {
        constexpr const char* cTexts[] = {
            "#version 450\n"
            "layout(std140, binding = 0) uniform C { mat4 world; vec4 color; };\n"
            "layout(location = 0) in vec3 position;\n"
            "void main() { gl_Position = world * vec4(position, 1); }\n",
            "#version 450\n"
            "layout(std140, binding = 0) uniform C { mat4 world; vec4 color; };\n"
            "layout(location = 0) out vec4 target;\n"
            "void main() { target = color; }\n",
        };
        mProgram = glCreateProgram();
        // The stage is both the index into the texts and the choice of shader type: 0 is the
        // vertex shader, 1 the fragment shader.
        for (const int stage : {0, 1}) {
            const GLuint shader = glCreateShader(stage ? GL_FRAGMENT_SHADER : GL_VERTEX_SHADER);
            glShaderSource(shader, 1, &cTexts[stage], nullptr);
            glCompileShader(shader);
            glAttachShader(mProgram, shader);
        }
        glLinkProgram(mProgram);
        glCreateBuffers(1, &mConstants);
        // Immutable storage accepts glNamedBufferSubData only with this flag. The vertices below
        // do without it, because they are given here and stay as they are.
        glNamedBufferStorage(mConstants, sizeof(Constants), nullptr, GL_DYNAMIC_STORAGE_BIT);
        glCreateBuffers(1, &mVertices);
        glNamedBufferStorage(mVertices, sizeof cTriangle, cTriangle, 0);
        glCreateVertexArrays(1, &mLayout);
        glVertexArrayVertexBuffer(mLayout, 0, mVertices, 0, 12);
        glEnableVertexArrayAttrib(mLayout, 0);
        glVertexArrayAttribFormat(mLayout, 0, 3, GL_FLOAT, GL_FALSE, 0);
        glCreateTextures(GL_TEXTURE_2D, 1, &mTarget);
        glTextureStorage2D(mTarget, 1, GL_RGBA8, cSize, cSize);
        glCreateTextures(GL_TEXTURE_2D, 1, &mDepth);
        glTextureStorage2D(mDepth, 1, GL_DEPTH24_STENCIL8, cSize, cSize);
        glCreateFramebuffers(1, &mFramebuffer);
        glNamedFramebufferTexture(mFramebuffer, GL_COLOR_ATTACHMENT0, mTarget, 0);
        glNamedFramebufferTexture(mFramebuffer, GL_DEPTH_STENCIL_ATTACHMENT, mDepth, 0);
    }

    // With new constants for each draw, or the same for all.
    void Run(bool changes) {
        // Sets up all it needs on each call, because the draws through the effect run in the same
        // context and leave their own state behind.
        glBindFramebuffer(GL_FRAMEBUFFER, mFramebuffer);
        glViewport(0, 0, cSize, cSize);
        glDisable(GL_DEPTH_TEST);
        glUseProgram(mProgram);
        glBindVertexArray(mLayout);
        for (u32 slot = 1; slot < host::graphics::cMaxConstantBuffers; ++slot)
            glBindBufferBase(GL_UNIFORM_BUFFER, slot, 0); // what others left would cost time
        glBindBufferBase(GL_UNIFORM_BUFFER, 0, mConstants);
        for (u32 draw = 0; draw < cDraws; ++draw) {
            // Without changes the constants are uploaded once, for draw 0, and the loop is bare
            // draws from then on.
            if (changes || draw == 0) {
                const Constants constants = GetConstants(draw);
                glNamedBufferSubData(mConstants, 0, sizeof constants, &constants);
            }
            glDrawArrays(GL_TRIANGLES, 0, 3);
        }
        // Waits for the GPU, so that the time covers the draws themselves and not just their
        // submission. The other side ends in the same way.
        glFinish();
    }

private:
    GLuint mProgram, mConstants, mVertices, mLayout, mTarget, mDepth, mFramebuffer;
};

} // namespace

int main() {
    const bench::Device device(cSize);
    auto context = KZRef<KZGraphicsDeviceContext>::Adopt(gpGraphicsDevice->CreateDeviceContext(true));
    const KZRef<KZEffect> effect = bench::CompileEffect(cEffect);
    const auto vertices = KZRef<KZGraphicsBuffer>::Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
    vertices->Initialize(KZGraphicsBufferKind::Vertex, sizeof cTriangle, 12, cTriangle);
    KZShaderParameterBundle bundle;
    // Looked up by name once, outside the timed loop; the draws then write straight to the values.
    auto* world = bundle.GetOrAddParameter<KZShaderParameterMatrix>(effect, "gWorldMatrix");
    auto* color = bundle.GetOrAddParameter<KZShaderParameterVector4>(effect, "gColor");

    DirectDraws direct;
    // Goes through the whole sequence for each draw, even when nothing changes: the values are
    // written, applied, and the pass begun with the same primitive type and vertex buffer. The two
    // comparisons below differ just in whether the constants move. Applying the bundle comes
    // before BeginPass, so that the pass begins with this draw's values.
    const auto drawThroughEffect = [&](bool changes) {
        context->Reset();
        context->SetRenderTargetSet(nullptr);
        const KZViewport whole;
        context->SetViewport(&whole);
        effect->BeginTechnique(context, 0);
        for (u32 draw = 0; draw < cDraws; ++draw) {
            const Constants constants = GetConstants(changes ? draw : 0);
            world->mValue = constants.world;
            color->mValue = {constants.color[0], constants.color[1], constants.color[2], constants.color[3]};
            bundle.Apply(context, effect);
            effect->BeginPass(context, 0);
            context->SetPrimitiveType(KZPrimitiveType::TriangleList);
            context->SetVertexBuffer(vertices, 0);
            context->Draw(3, 0);
            effect->EndPass(context);
        }
        effect->EndTechnique(context);
        glFinish();
    };
    // The direct calls come first as the measure, the effect second as what is measured.
    bench::Ratio(
        "10,000 draws with new constants, to OpenGL", 1.3, [&] { direct.Run(true); },
        [&] { drawThroughEffect(true); });
    // State that reached the driver a second time would show as several times the draw.
    bench::Ratio(
        "10,000 draws that set the same state again, to bare draws", 2.0, [&] { direct.Run(false); },
        [&] { drawThroughEffect(false); });
}
